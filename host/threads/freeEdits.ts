import { realpath } from 'node:fs/promises'
import { join, resolve } from 'node:path'
import type { RequestPermissionRequest, RequestPermissionResponse } from '@agentclientprotocol/sdk/unstable'

/**
 * The answer to an agent that asks whether it may edit a file which its thread was started to edit. None for all else:
 * then the user decides.
 */
export async function allowFreeEdit(
  { toolCall, options }: RequestPermissionRequest,
  { cwd, freeEdits = [] }: { cwd: string; freeEdits: readonly string[] | undefined },
): Promise<RequestPermissionResponse | undefined> {
  const option = options.find(({ kind }) => kind === 'allow_once')
  const changed = (toolCall.content ?? []).flatMap((part) => (part.type === 'diff' ? part.path : []))
  // What its agent doesn't name may do more than its changes show.
  if (toolCall.kind !== 'edit' || !option || freeEdits.length === 0) return undefined
  const paths = [...changed, ...(toolCall.locations ?? []).map(({ path }) => path)]
  const root = await realpath(cwd)
  // A branch can bring a link in place of a file. What it leads to is somebody else's.
  const free = new Set(freeEdits.map((path) => join(root, path)))
  const places = await Promise.all(paths.map((path) => realpath(resolve(root, path)).catch(() => '')))
  if (places.length === 0 || !places.every((place) => free.has(place))) return undefined
  return { outcome: { outcome: 'selected', optionId: option.optionId } }
}
