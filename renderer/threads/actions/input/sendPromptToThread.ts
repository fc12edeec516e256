import { isHomeProjectId } from '../../../contracts/records/projects/project.ts'
import type { PromptSegment } from '../../../contracts/records/threads/promptSegment.ts'
import { isTurnActiveStatus, type Thread } from '../../../contracts/records/threads/thread.ts'
import { withPermissions } from '../../../contracts/records/threads/threadConfig.ts'
import type {
  ClientContext,
  MessageAnswer,
  QuestionAnswerRecord,
} from '../../../contracts/records/threads/threadInput.ts'
import { DEFAULT_TERMINAL_SIZE } from '../../../contracts/wire/names.ts'
import { t } from '../../../frame/text/t.ts'
import { useAppStore } from '../../../state/app/store.ts'
import { pendingHostThreadCreation } from '../../../state/threads/hostThreadCreation.ts'
import { restartClockOnDelivery, restartTurnClock } from '../messages/restartTurnClock.ts'
import { captureThreadFileCheckpoint } from '../messages/threadFileCheckpoints.ts'
import { launchThread } from '../launch/launchThread.ts'
import { type InputOutcome, runWithPendingInput } from './deliverThreadInput.ts'
import { isSending } from './inSendOrder.ts'
import { type LocatedThread, locateThread } from './locateThread.ts'
import { type OptimisticInput, takeOptimisticInput } from './optimisticInputs.ts'

type SendOptions = {
  clientContext?: ClientContext
  answers?: MessageAnswer | undefined
  questionAnswer?: QuestionAnswerRecord
  /**
   * The item that already shows this message, if any. It must be passed, because several messages may be
   * shown while their files are uploading.
   */
  shown?: OptimisticInput | undefined
  /**
   * Resolves when the snapshot of the project's files that was started early for this message is complete.
   */
  filesCaptured?: Promise<void> | undefined
  /**
   * The thread at the time of the send. Options chosen while the files are uploading are meant
   * for the next message.
   */
  sentTo?: Thread
}

/**
 * Starts a checkpoint of the project's files while the message is still being rendered, to save time. Skipped
 * while an earlier message is being sent or a request is open, because the agent may still change the files
 * then.
 */
export function captureFilesAhead(threadId: string, checkpointItemId: string): Promise<void> | undefined {
  const located = locateThread(threadId)
  const isOpen = isSending(threadId) || useAppStore.getState().runtimeRequestsByThread[threadId]?.length
  if (!located || isOpen || pendingHostThreadCreation(threadId)) return undefined
  return captureFiles(located, checkpointItemId)
}

/** Sends a user's message to a thread, and starts its agent again if that has ended. */
export async function sendPromptToThread(
  threadId: string,
  prompt: string,
  segments?: PromptSegment[],
  { shown, filesCaptured, sentTo, ...options }: SendOptions = {},
): Promise<InputOutcome> {
  const optimisticInput = takeOptimisticInput(shown)
  const located = locateThread(threadId)
  if (!located) {
    optimisticInput?.abortBeforeDispatch()
    return { kind: 'refused', error: threadNotFound() }
  }
  const thread = asSentTo(located.thread, sentTo)
  const beginsTurn = optimisticInput && !isTurnActiveStatus(optimisticInput.before.status)
  if (beginsTurn) restartTurnClock(threadId)
  const delivery = runWithPendingInput({
    ...options,
    thread,
    prompt,
    segments,
    optimisticInput,
    resumeLaunch: async (input) => {
      const current = locateThread(threadId)
      // If the thread was moved to another machine while its files were uploading, don't start its agent on
      // this one.
      const isSameHost = Boolean(current?.thread.remoteServerId) === Boolean(thread.remoteServerId)
      if (!current || !isSameHost) throw threadNotFound()
      const resumed = { ...current, thread: asSentTo(current.thread, sentTo) }
      await launchThread({ ...resumed, ...input, initialSize: DEFAULT_TERMINAL_SIZE })
    },
    captureCheckpoint: (checkpointItemId) => filesCaptured ?? captureFiles(located, checkpointItemId),
  })
  return beginsTurn ? restartClockOnDelivery(threadId, delivery) : delivery
}

/**
 * Uses the configuration from the time when the user sent the message. Only the permissions are the current
 * ones, because the user may have restricted them after that.
 */
function asSentTo(thread: Thread, sentTo: Thread | undefined): Thread {
  return sentTo?.agentKind === thread.agentKind
    ? { ...thread, config: withPermissions(sentTo.config, thread.config) }
    : thread
}

async function captureFiles(
  { thread: { id: threadId, projectId }, projectLocation }: LocatedThread,
  checkpointItemId: string,
): Promise<void> {
  if (isHomeProjectId(projectId)) return
  await captureThreadFileCheckpoint({ threadId, checkpointItemId, projectLocation })
}

function threadNotFound(): Error {
  return new Error(t("The thread wasn't found."))
}
