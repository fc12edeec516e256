import type { ProcedurePayload, ProcedureResult } from '../../contracts/procedures/catalogue.ts'
import type { ProjectLocation } from '../../contracts/records/projects/location.ts'
import { t } from '../../frame/text/t.ts'
import { showFailure } from '../../frame/toast/showFailure.ts'
import { toast } from '../../frame/toast/toast.ts'
import { callHost } from '../../runtime/bridge.ts'
import { getThread } from '../../state/selectors/records.ts'
import { trackCheckpointReverted } from '../../threads/actions/analytics/trackThreadEvents.ts'
import { itemPayloadOfType } from '../../state/conversation/projection/itemPayload.ts'
import { readRuntimeItem } from '../useRuntimeItem.ts'
import { useDraftRestoreStore } from './useDraftRestoreStore.ts'

export type CheckpointActions = {
  revertCheckpoint: (
    request: ProcedurePayload<'revertCheckpoint'>,
  ) => Promise<ProcedureResult<'revertCheckpoint'>>
}

export type CheckpointRevertRequest = {
  itemId: string
  userItemId: string
  projectLocation?: ProjectLocation | undefined
}

const hostActions: CheckpointActions = {
  revertCheckpoint: (request) => callHost('revertCheckpoint', request),
}

/**
 * Takes one thread back. The function resolves false when another revert still runs, and rejects with the text to
 * show. A call that got no answer is repeated under the same key, so that the host acts only once.
 */
export function createCheckpointReverter(threadId: string) {
  const unansweredKeys = new Map<string, string>()
  let isRunning = false

  return async function performCheckpointRevert(
    { itemId, userItemId, projectLocation }: CheckpointRevertRequest,
    actions = hostActions,
  ): Promise<boolean> {
    if (isRunning) return false
    // The message leaves the store with the revert.
    const message = readRuntimeItem(threadId, userItemId)
    const content = message?.parentItemId ? undefined : itemPayloadOfType(message, 'user_message')?.content
    const operationKey = unansweredKeys.get(itemId) ?? crypto.randomUUID()
    unansweredKeys.set(itemId, operationKey)
    isRunning = true
    const { outcome, files, copyItemId } = await actions
      .revertCheckpoint({ threadId, checkpointItemId: itemId, operationKey })
      .finally(() => (isRunning = false))
    unansweredKeys.delete(itemId)

    if (outcome === 'failed') throw new Error(t("The thread couldn't be reverted."))
    if (outcome === 'ambiguous') {
      throw new Error(
        t("It isn't known whether the revert went through. Check the conversation and your files."),
      )
    }
    if (outcome === 'completed_local_only') {
      const description = t('The agent may still remember what was removed.')
      toast.warning(t('Reverted here only'), { description, timeout: 0 })
    }
    if (files?.length && copyItemId && projectLocation) {
      offerFilesBack(files, { threadId, checkpointItemId: copyItemId, projectLocation })
    }
    if (content?.length) useDraftRestoreStore.getState().restore(threadId, content)
    const thread = getThread(threadId)
    trackCheckpointReverted(thread, outcome === 'completed' ? 'complete' : 'local_only')
    return true
  }
}

const MAX_NAMED = 3

/** Stays until it is closed: nothing else brings them back. */
function offerFilesBack(files: readonly string[], copy: ProcedurePayload<'restoreFileCheckpoint'>): void {
  const unnamed = files.length - MAX_NAMED
  const names = files.slice(0, MAX_NAMED).join('\n')
  toast.info(
    t('{count, plural, one {# file went back} other {# files went back}}', { count: files.length }),
    {
      description: unnamed > 0 ? `${names}\n${t('{count} more', { count: unnamed })}` : names,
      timeout: 0,
      actionProps: {
        children: t('Undo'),
        onPress: () => void callHost('restoreFileCheckpoint', copy).catch(showFailure),
      },
    },
  )
}
