import { isHomeProjectId } from '../../../contracts/records/projects/project.ts'
import type { PromptSegment } from '../../../contracts/records/threads/promptSegment.ts'
import type { ClientContext, QuestionAnswerRecord } from '../../../contracts/records/threads/threadInput.ts'
import { DEFAULT_TERMINAL_SIZE } from '../../../contracts/wire/names.ts'
import { t } from '../../../frame/text/t.ts'
import { captureThreadFileCheckpoint } from '../messages/threadFileCheckpoints.ts'
import { launchThread } from '../launch/launchThread.ts'
import { type InputOutcome, runWithPendingInput } from './deliverThreadInput.ts'
import { locateThread } from './locateThread.ts'
import { type OptimisticInput, takeOptimisticInput } from './optimisticInputs.ts'

type SendOptions = {
  clientContext?: ClientContext
  questionAnswer?: QuestionAnswerRecord
  /** This very message, if `insertSendUserMessage` has shown it. Others may still wait for their files. */
  shown?: OptimisticInput | undefined
}

/** Sends a user's message to a thread, and starts its agent again where that has ended. */
export async function sendPromptToThread(
  threadId: string,
  prompt: string,
  segments?: PromptSegment[],
  { shown, ...options }: SendOptions = {},
): Promise<InputOutcome> {
  const optimisticInput = takeOptimisticInput(shown)
  const located = locateThread(threadId)
  if (!located) {
    optimisticInput?.abortBeforeDispatch()
    return { kind: 'refused', error: threadNotFound() }
  }
  const { thread, projectLocation } = located
  return runWithPendingInput({
    ...options,
    thread,
    prompt,
    segments,
    optimisticInput,
    resumeLaunch: async (input) => {
      const current = locateThread(threadId)
      // A thread that moved to another machine meanwhile must not be started here as well.
      const isSameHost = Boolean(current?.thread.remoteServerId) === Boolean(thread.remoteServerId)
      if (!current || !isSameHost) throw threadNotFound()
      await launchThread({ ...current, ...input, initialSize: DEFAULT_TERMINAL_SIZE })
    },
    captureCheckpoint: async (checkpointItemId) => {
      if (isHomeProjectId(thread.projectId)) return
      await captureThreadFileCheckpoint({ threadId, checkpointItemId, projectLocation })
    },
  })
}

function threadNotFound(): Error {
  return new Error(t("The thread wasn't found."))
}
