import { useLoaded } from '../../../frame/util/useLoaded.ts'
import { callHostByKey } from '../../../remote/clients/callHostByKey.ts'
import { isTransientHostError } from '../../../runtime/client/errors.ts'
import { isAbsoluteEditorPath } from '../../../state/files/editorPaths.ts'
import { locateThread } from '../../../threads/actions/input/locateThread.ts'

const LOOK_MS = 1500

/** What the agent will go by: it reads the plan's file again once the user agrees, who may have edited that meanwhile. */
export function useLatestPlan(threadId: string, plan: string, planFilePath = ''): string {
  const { value } = useLoaded(
    isAbsoluteEditorPath(planFilePath) && [threadId, planFilePath],
    () => readText(threadId, planFilePath),
    // A device that may not read files is told so once.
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
