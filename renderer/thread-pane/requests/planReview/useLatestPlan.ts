import { useLoaded } from '../../../frame/util/useLoaded.ts'
import { callHostByKey } from '../../../remote/clients/callHostByKey.ts'
import { isTransientHostError } from '../../../runtime/client/errors.ts'
import { isAbsoluteEditorPath } from '../../../state/files/editorPaths.ts'
import { locateThread } from '../../../threads/actions/input/locateThread.ts'

const LOOK_MS = 1500

/**
 * The current text of the plan's file. The agent reads it again once the user has approved the plan, and the
 * user may have edited it meanwhile.
 */
export function useLatestPlan(threadId: string, plan: string, planFilePath = ''): string {
  const { value } = useLoaded(
    isAbsoluteEditorPath(planFilePath) && [threadId, planFilePath],
    () => readText(threadId, planFilePath),
    // Keep polling the plan's file after a lost connection. Stop after other errors, for example if this
    // device may not read files.
    { pollMs: (_text, error) => (error === undefined || isTransientHostError(error) ? LOOK_MS : undefined) },
  )
  return value ?? plan
}

async function readText(threadId: string, absolutePath: string): Promise<string | undefined> {
  const located = locateThread(threadId)
  if (!located) return undefined
  const { thread, projectLocation } = located
  const file = { projectLocation, absolutePath }
  const { content } = await callHostByKey(thread.remoteServerId, 'readExternalFile', file)
  return content?.trim() ? content : undefined
}
