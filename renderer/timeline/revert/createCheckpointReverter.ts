import type { ProcedurePayload, ProcedureResult } from '../../contracts/procedures/catalogue.ts'
import { isRecord } from '../../contracts/helpers/isRecord.ts'
import type { ProjectLocation } from '../../contracts/records/projects/location.ts'
import type { MessageContentPart } from '../../contracts/records/threads/promptSegment.ts'
import { t } from '../../frame/text/t.ts'
import { showFailure } from '../../frame/toast/showFailure.ts'
import { toast } from '../../frame/toast/toast.ts'
import { callHost } from '../../runtime/bridge.ts'
import type { Seen } from '../../runtime/connections/seenNow.ts'
import { isHostConnectionError } from '../../runtime/client/errors.ts'
import { useAppStore } from '../../state/app/store.ts'
import { getThread } from '../../state/selectors/records.ts'
import { trackCheckpointReverted } from '../../threads/actions/analytics/trackThreadEvents.ts'
import { isOutcomeUncertainError } from '../../threads/actions/outcomes/isOutcomeUncertainError.ts'
import { itemPayloadOfType } from '../../state/conversation/projection/itemPayload.ts'
import { ownParts } from '../rows/userMessage/ownWords.ts'
import { readRuntimeItem } from '../useRuntimeItem.ts'
import { showWhileAtRest } from './showWhileAtRest.ts'
import { useDraftRestoreStore } from './useDraftRestoreStore.ts'

export type CheckpointActions = {
  revertCheckpoint: (
    request: ProcedurePayload<'revertCheckpoint'>,
  ) => Promise<ProcedureResult<'revertCheckpoint'>>
}

export type CheckpointRevertRequest = {
  /** What the user saw when they confirmed the revert. */
  seen: Seen
  itemId: string
  userItemId: string
  projectLocation?: ProjectLocation | undefined
  /** Which files the user wants to revert. By default, all that the agent has changed. */
  choice?: Pick<ProcedurePayload<'revertCheckpoint'>, 'files' | 'kept'> | undefined
}

const hostActions: CheckpointActions = {
  revertCheckpoint: (request) => callHost('revertCheckpoint', request),
}

/** How long to wait for the host's answer after the connection was lost. */
const ANSWER_PATIENCE_MS = 15_000
const ASK_AGAIN_MS = 1000

/**
 * Returns a function that reverts a thread to a checkpoint. It resolves to false if another revert is still
 * running. If it fails, it rejects with an error whose message can be shown to the user. A request that got
 * no answer is repeated under the same key, so that the host reverts only once.
 */
export function createCheckpointReverter(threadId: string) {
  const unanswered = new Map<string, string>()
  let isRunning = false

  return async function performCheckpointRevert(
    { itemId, userItemId, seen, projectLocation, choice }: CheckpointRevertRequest,
    actions = hostActions,
  ): Promise<boolean> {
    if (isRunning) return false
    const operationKey = unanswered.get(itemId) ?? crypto.randomUUID()
    unanswered.set(itemId, operationKey)
    const messages = useDraftRestoreStore.getState()
    // Stores the message, because the revert removes it from the conversation, even if the answer is lost or
    // this page is closed.
    const content = contentOf(threadId, userItemId)
    if (content?.length) messages.begin(threadId, { itemId: userItemId, content })

    isRunning = true
    const request = {
      threadId,
      checkpointItemId: itemId,
      operationKey,
      ...choice,
      ...seen(getThread(threadId)?.remoteServerId),
    }
    const { outcome, files, copyItemId, left } = await untilAnswered(() => actions.revertCheckpoint(request))
      .catch((error: unknown) => {
        if (isOutcomeUncertainError(error) || isHostConnectionError(error)) messages.leaveOpen(threadId)
        else messages.cancel(threadId)
        throw error
      })
      .finally(() => (isRunning = false))
    unanswered.delete(itemId)
    if (outcome === 'failed') {
      messages.cancel(threadId)
      throw new Error(t("The thread couldn't be reverted."))
    }
    if (outcome === 'ambiguous') {
      messages.leaveOpen(threadId)
      throw new Error(
        t("It isn't known whether the revert went through. Check the conversation and your files."),
      )
    }
    if (outcome === 'completed_local_only') {
      const description = t('The agent may still remember what was removed.')
      toast.warning(t('Reverted here only'), { description, timeout: 0 })
    }
    const notTakenBack = left?.length ? t('Not reverted: {names}', { names: listed(left, ', ') }) : undefined
    if (files?.length && copyItemId && projectLocation) {
      offerFilesBack(files, { threadId, checkpointItemId: copyItemId, projectLocation }, notTakenBack)
    } else if (notTakenBack) toast.warning(notTakenBack)
    messages.finish(threadId, userItemId)
    const thread = getThread(threadId)
    trackCheckpointReverted(thread, outcome === 'completed' ? 'complete' : 'local_only')
    return true
  }
}

function contentOf(threadId: string, userItemId: string): readonly MessageContentPart[] | undefined {
  const message = readRuntimeItem(threadId, userItemId)
  if (message?.parentItemId) return undefined
  const content = itemPayloadOfType(message, 'user_message')?.content
  const ids = useAppStore.getState().runtimeItemIdsByThread[threadId] ?? []
  const before = readRuntimeItem(threadId, ids[ids.indexOf(userItemId) - 1] ?? '')
  // After a handover within the thread, the host tells the next agent the earlier conversation. If the thread
  // began with the handover, only this message contains it.
  return content && before?.type === 'provider_handoff' ? ownParts(content) : content
}

/**
 * Repeats the call for a while if the connection is lost. The host may have reverted the thread anyway, and
 * only its answer says which files the user can restore.
 */
async function untilAnswered<Answer>(ask: () => Promise<Answer>): Promise<Answer> {
  let deadline: number | undefined
  for (;;) {
    try {
      return await ask()
    } catch (error) {
      const isOpen =
        isOutcomeUncertainError(error) || (deadline !== undefined && isHostConnectionError(error))
      deadline ??= Date.now() + ANSWER_PATIENCE_MS
      if (!isOpen || Date.now() >= deadline) throw error
    }
    await new Promise((resolve) => setTimeout(resolve, ASK_AGAIN_MS))
  }
}

const MAX_NAMED = 3

function listed(files: readonly string[], separator: string): string {
  const unnamed = files.length - MAX_NAMED
  const names = files.slice(0, MAX_NAMED)
  return [...names, ...(unnamed > 0 ? [t('{count} more', { count: unnamed })] : [])].join(separator)
}

/** Offers to restore the reverted files. The offer has no time limit, because nothing else restores them. */
function offerFilesBack(
  files: readonly string[],
  copy: ProcedurePayload<'restoreFileCheckpoint'>,
  notTakenBack?: string,
): void {
  const undo = () =>
    void callHost('restoreFileCheckpoint', copy).catch((error: unknown) => {
      // This error means that some files were changed after the revert, so they weren't restored. All others
      // were. Another attempt couldn't restore more, so don't offer it.
      const isDone = isRecord(error) && error.code === 'files_changed'
      if (!isDone) offerFilesBack(files, copy)
      showFailure(error)
    })
  showWhileAtRest(copy.threadId, (onClose) =>
    toast.info(
      t('{count, plural, one {# file was reverted} other {# files were reverted}}', { count: files.length }),
      {
        description: [listed(files, '\n'), notTakenBack].filter(Boolean).join('\n'),
        timeout: 0,
        actionProps: { children: t('Undo'), onPress: undo },
        onClose,
      },
    ),
  )
}
