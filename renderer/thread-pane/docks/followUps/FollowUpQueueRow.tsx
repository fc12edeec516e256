import { useSortable } from '@dnd-kit/react/sortable'
import { GripVertical, Pencil, Trash2 } from 'lucide-react'
import { type ReactNode, useEffect, useEffectEvent, useLayoutEffect, useRef } from 'react'
import type { FollowUp } from '../../../contracts/records/threads/runtimeEvent.ts'
import { Button } from '../../../frame/controls/Button.tsx'
import { t } from '../../../frame/text/t.ts'
import { HEADER_ICON_BUTTON_CLASS } from '../../../shell/chrome/chromeClasses.ts'
import { ThreadDockIconButton } from '../kit/ThreadDockIconButton.tsx'
import { followUpText } from './followUpContent.ts'

type Props = {
  threadId: string
  item: FollowUp
  index: number
  /** Replaces the row while it is being edited. */
  editForm: ReactNode
  isDisabled: boolean
  isReorderDisabled: boolean
  onSteer: () => void
  onEdit: () => void
  onRemove: () => void
  onRestoreFocus: () => void
}

export function FollowUpQueueRow({
  threadId,
  item,
  index,
  editForm,
  isDisabled,
  isReorderDisabled,
  ...on
}: Props) {
  const row = useRef<HTMLLIElement>(null)
  const { handleRef } = useSortable({
    id: item.id,
    index,
    element: row,
    type: 'follow-up',
    accept: 'follow-up',
    group: threadId,
    disabled: isReorderDisabled,
  })

  const restoreFocus = useEffectEvent(on.onRestoreFocus)
  useLayoutEffect(() => {
    const element = row.current
    return () => {
      if (!element?.contains(document.activeElement)) return
      const neighbour = element.nextElementSibling ?? element.previousElementSibling
      // This row is being removed while it has the focus, so move the focus to the next or previous message.
      // Wait until the update is complete, because it may remove that message, too.
      queueMicrotask(() =>
        neighbour instanceof HTMLElement && neighbour.isConnected ? neighbour.focus() : restoreFocus(),
      )
    }
  }, [])

  const isEditing = Boolean(editForm)
  useEffect(() => (isEditing ? () => row.current?.focus() : undefined), [isEditing])

  /** Focuses the row first, because a button that gets disabled loses the focus. */
  const fromRow = (action: () => void) => () => {
    row.current?.focus()
    action()
  }
  const text = followUpText(item)
  // Whether the working agent receives this message once it has read the previous one, before its turn ends.
  const isToSteer = item.steers === true
  return (
    <li
      ref={row}
      tabIndex={-1}
      className="group/row shrink-0 rounded-md outline-none focus-within:bg-default-soft hover:bg-default-soft"
    >
      {editForm}
      <div hidden={isEditing} className="flex min-h-row items-center gap-1 pr-0.5 pl-1">
        <button
          ref={handleRef}
          type="button"
          aria-label={t('Move in the queue')}
          aria-keyshortcuts="Space"
          disabled={isReorderDisabled}
          className={`${HEADER_ICON_BUTTON_CLASS} touch-none enabled:cursor-grab`}
        >
          <GripVertical />
        </button>
        <span title={text} className="min-w-0 flex-1 truncate text-sm">
          {text}
        </span>
        {isToSteer && <span className="shrink-0 text-sm text-muted">{t('Steering')}</span>}
        <div className="flex items-center gap-0.5 opacity-0 group-focus-within/row:opacity-100 group-hover/row:opacity-100 pointer-coarse:opacity-100">
          {!isToSteer && (
            <Button
              size="sm"
              variant="ghost"
              aria-label={t('Steer with this message now')}
              isDisabled={isDisabled}
              onPress={fromRow(on.onSteer)}
            >
              {t('Steer')}
            </Button>
          )}
          <ThreadDockIconButton
            label={t('Edit the queued message')}
            isDisabled={isDisabled}
            onPress={fromRow(on.onEdit)}
          >
            <Pencil />
          </ThreadDockIconButton>
          <ThreadDockIconButton
            danger
            label={t('Remove from the queue')}
            isDisabled={isDisabled}
            onPress={fromRow(on.onRemove)}
          >
            <Trash2 />
          </ThreadDockIconButton>
        </div>
      </div>
    </li>
  )
}
