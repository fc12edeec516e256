import { defaultPreset } from '@dnd-kit/dom'
import { isSortable } from '@dnd-kit/react/sortable'
import { ListOrdered, Play } from 'lucide-react'
import { useState } from 'react'
import type { FollowUp, FollowUpQueue } from '../../../contracts/records/threads/runtimeEvent.ts'
import { msg, t } from '../../../frame/text/t.ts'
import { toast } from '../../../frame/toast/toast.ts'
import { callHost } from '../../../runtime/bridge.ts'
import { isFollowUpGone } from '../../../runtime/client/errors.ts'
import { DragProvider } from '../../../shell/drag/DragProvider.tsx'
import { inSendOrder } from '../../../threads/actions/input/inSendOrder.ts'
import { reportCommandFailure } from '../../../threads/actions/outcomes/reportCommandFailure.ts'
import { dropRequestDraft, useRequestDraft } from '../../requests/formKit/useRequestDraft.ts'
import { ThreadDock } from '../kit/ThreadDock.tsx'
import { ThreadDockHeader } from '../kit/ThreadDockHeader.tsx'
import { ThreadDockIconButton } from '../kit/ThreadDockIconButton.tsx'
import { ThreadDockList } from '../kit/ThreadDockList.tsx'
import { addToDraft } from './addToDraft.ts'
import { queuePlaceAt } from './followUpContent.ts'
import { FollowUpEditForm } from './FollowUpEditForm.tsx'
import { FollowUpQueueRow } from './FollowUpQueueRow.tsx'
import { offerToDraft } from './offerToDraft.ts'
import { EDIT_DRAFT, isChanged, NO_EDIT, segmentsToEdit } from './queueEdit.ts'

type Props = { threadId: string; queue: FollowUpQueue | null | undefined; onRestoreFocus: () => void }

/**
 * The messages that wait for the end of the turn. The host owns them, so a change is shown only
 * when the host reports it.
 */
export function FollowUpQueueDock({ threadId, queue, onRestoreFocus }: Props) {
  const [{ copy, segments: editedSegments }, changeEdit] = useRequestDraft(
    threadId,
    EDIT_DRAFT,
    () => NO_EDIT,
  )
  const endEdit = () => dropRequestDraft(threadId, EDIT_DRAFT)
  const [isBusy, setIsBusy] = useState(false)
  // Whether the user has used this list. Only then may an edit form take the focus, because a form can also
  // reappear by itself.
  const [hasActed, setHasActed] = useState(false)
  const [refusedMoves, setRefusedMoves] = useState(0)
  const items = queue?.items ?? []
  const editedItem = items.find(({ id }) => id === copy?.id)
  // If the page was reloaded before a save was answered, the edit is still stored, but is no longer one.
  const isSaved =
    copy && editedItem && editedItem.stagedAt !== copy.stagedAt && !isChanged(editedItem, editedSegments)
  const editedCopy = isSaved ? undefined : copy
  // Keep the text that the user is editing, even if its message has left the queue.
  const rows = editedCopy && !editedItem ? [...items, editedCopy] : items
  if (rows.length === 0) return null

  function run(operation: () => Promise<unknown>) {
    if (isBusy) return
    setIsBusy(true)
    setHasActed(true)
    operation()
      .catch((error: unknown) => {
        if (!isFollowUpGone(error)) reportCommandFailure(error)
        // Show no toast if the message is being edited, because the form itself says that it is no longer
        // queued.
        else if (!editedCopy) toast.info(goneText())
      })
      .finally(() => setIsBusy(false))
  }

  async function move(id: string, index: number) {
    const beforeId = queuePlaceAt(
      items.map((item) => item.id),
      id,
      index,
    )
    try {
      if (beforeId !== undefined) await callHost('reorderQueuedThreadFollowUp', { threadId, id, beforeId })
    } catch (error) {
      // The host refused the new order, but the drag library has already moved the row. Render the list again
      // in the host's order.
      setRefusedMoves((count) => count + 1)
      throw error
    }
  }

  const asSeen = ({ id, stagedAt }: FollowUp) => ({ threadId, id, expectedStagedAt: stagedAt })

  function editNotice(): string | undefined {
    if (!editedItem) return goneText()
    const hasChanged = editedItem.stagedAt !== editedCopy?.stagedAt || !queue?.paused
    return hasChanged ? t('This queued follow-up changed. Reopen it before saving.') : undefined
  }

  const editForm = editedCopy && (
    <FollowUpEditForm
      segments={editedSegments}
      isEdited={isChanged(editedCopy, editedSegments)}
      onChange={(segments) => changeEdit(() => ({ segments }))}
      isPending={isBusy}
      takesFocus={hasActed}
      notice={isBusy ? undefined : editNotice()}
      onCancel={endEdit}
      onKeep={(segments) => {
        addToDraft(threadId, segments)
        endEdit()
        onRestoreFocus()
      }}
      onSave={(prompt, segments) =>
        run(async () => {
          const { id, stagedAt: expectedStagedAt } = editedCopy
          await callHost('editQueuedThreadFollowUp', { threadId, id, expectedStagedAt, prompt, segments })
          endEdit()
        })
      }
    />
  )
  const isLocked = isBusy || editedCopy !== undefined
  const title = t(msg('Queue', 'the messages that wait'))
  return (
    <ThreadDock ariaLabel={title}>
      <ThreadDockHeader
        icon={ListOrdered}
        title={title}
        // Show that the queue is paused, because it sends nothing until it is resumed.
        countLabel={queue?.paused ? <span className="text-warning">{t('Paused')}</span> : items.length}
        actions={
          queue?.paused && (
            <ThreadDockIconButton
              label={t('Resume the queue')}
              isDisabled={isBusy || (editedCopy && editedItem) !== undefined}
              // Wait until earlier changes are sent: permissions that the user has just revoked must reach
              // the host before the queue continues.
              onPress={() =>
                run(() => inSendOrder(threadId, () => callHost('resumeThreadFollowUps', { threadId })))
              }
            >
              <Play />
            </ThreadDockIconButton>
          )
        }
      />
      <DragProvider
        key={refusedMoves}
        sensors={defaultPreset.sensors}
        onDragEnd={({ operation: { source }, canceled }) => {
          if (!canceled && isSortable(source)) run(() => move(String(source.id), source.index))
        }}
      >
        <ThreadDockList>
          {rows.map((item, index) => (
            <FollowUpQueueRow
              key={item.id}
              threadId={threadId}
              item={item}
              index={index}
              editForm={item.id === editedCopy?.id && editForm}
              isDisabled={isLocked}
              isReorderDisabled={isLocked || items.length < 2}
              onSteer={() => run(() => callHost('steerQueuedThreadFollowUp', asSeen(item)))}
              onEdit={() =>
                run(async () => {
                  await callHost('pauseThreadFollowUps', { threadId, id: item.id })
                  changeEdit(() => ({ copy: item, segments: segmentsToEdit(item) }))
                })
              }
              onRemove={() =>
                run(async () => {
                  await callHost('removeQueuedThreadFollowUp', asSeen(item))
                  offerToDraft(threadId, item, t('Removed from the queue.'))
                })
              }
              onRestoreFocus={onRestoreFocus}
            />
          ))}
        </ThreadDockList>
      </DragProvider>
    </ThreadDock>
  )
}

const goneText = () => t('This message is no longer queued.')
