import { realpath } from 'node:fs/promises'
import { join, resolve } from 'node:path'
import type { RequestPermissionRequest, RequestPermissionResponse } from '@agentclientprotocol/sdk/unstable'

/**
 * Allows an agent to edit the files that its thread was started to edit. Returns undefined for
 * everything else, which the user decides.
 */
export async function allowFreeEdit(
  { toolCall, options }: RequestPermissionRequest,
  { cwd, freeEdits = [] }: { cwd: string; freeEdits: readonly string[] | undefined },
): Promise<RequestPermissionResponse | undefined> {
  const option = options.find(({ kind }) => kind === 'allow_once')
  const changed = (toolCall.content ?? []).flatMap((part) => (part.type === 'diff' ? part.path : []))
  // Calls that the agent doesn't label as edits may do more than their diffs show, so don't allow them.
  if (toolCall.kind !== 'edit' || !option || freeEdits.length === 0) return undefined
  const paths = [...changed, ...(toolCall.locations ?? []).map(({ path }) => path)]
  const root = await realpath(cwd)
  // Compare real paths, as a branch may have a link in place of the file, which leads elsewhere.
  const free = new Set(freeEdits.map((path) => join(root, path)))
  const places = await Promise.all(paths.map((path) => realpath(resolve(root, path)).catch(() => '')))
  if (places.length === 0 || !places.every((place) => free.has(place))) return undefined
  return { outcome: { outcome: 'selected', optionId: option.optionId } }
}
