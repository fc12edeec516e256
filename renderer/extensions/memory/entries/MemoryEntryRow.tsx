/*
 * Renders one memory as a list row with its text, place, badges and age, and offers pin, edit and
 * delete. Wide layouts show icon buttons with a confirmation popover, and compact ones a menu in a
 * sheet. The row owns a single isAsking state and hands it to whichever of the two is rendered, so
 * it can also tell that a click on the row shouldn't open the editor. The actions themselves are
 * callbacks to the parent.
 */
import { EllipsisVertical, Folder, Globe, Lock, Pencil, Pin, PinOff, Trash2 } from 'lucide-react'
import { type MouseEvent, useState } from 'react'
import type { MemoryEntry } from '../../../contracts/records/extensions/memory.ts'
import { ConfirmPopover } from '../../../frame/controls/ConfirmPopover.tsx'
import { IconButton } from '../../../frame/controls/IconButton.tsx'
import { RelativeTime } from '../../../frame/controls/RelativeTime.tsx'
import { SheetMenuList } from '../../../frame/controls/menu/SheetMenuList.tsx'
import { MobileSheet } from '../../../frame/controls/sheet/MobileSheet.tsx'
import { useLongPress } from '../../../frame/controls/useLongPress.ts'
import { t } from '../../../frame/text/t.ts'
import { useCompactLayout } from '../../../runtime/values/viewport.ts'
import { SettingsBadge } from '../../../frame/controls/SettingsForm.tsx'

/**
 * The row passes all of these on to the wide or compact actions, which add only the open state.
 */
type Props = {
  entry: MemoryEntry
  /** Undefined if the memory applies to all projects. */
  projectLabel: string | undefined
  /**
   * Reached by clicking the row, by the pencil button, and by the entry in the compact menu.
   */
  onEdit: () => void
  onPin: () => void
  onDelete: () => void
}

export function MemoryEntryRow(props: Props) {
  const { entry, projectLabel, onEdit } = props
  const { summary, pinned, category, lockedByUser, updatedAt } = entry
  const isCompact = useCompactLayout()
  // Means that the delete question is open in the wide layout, and that the action sheet is open
  // in the compact one.
  const [isAsking, setAsking] = useState(false)
  // A long press opens the same sheet as the menu button. Wide layouts pass undefined, because
  // there isAsking would open the delete question.
  const longPress = useLongPress(isCompact ? () => setAsking(true) : undefined)
  const PlaceIcon = projectLabel ? Folder : Globe

  // Clicking anywhere on the row edits the memory, with three exceptions: a click on a control,
  // which has its own action, a click while the popover or sheet is open, and a click that ends
  // with text selected, so that the text can be copied.
  function handleClick({ target }: MouseEvent): void {
    // The target can be the icon inside a button, so the search goes up through its ancestors.
    const isControl = (target as Element).closest('button, a, input, textarea, [role=button]')
    if (!isControl && !isAsking && !getSelection()?.toString()) onEdit()
  }

  return (
    // oxlint-disable-next-line jsx-a11y/click-events-have-key-events, jsx-a11y/no-noninteractive-element-interactions -- the edit button does the same
    <li
      {...longPress}
      className="group flex cursor-default items-start gap-2 rounded-md px-2 py-2.5 hover:bg-default-soft"
      onClick={handleClick}
    >
      <div className="min-w-0 flex-1 space-y-1">
        <p className="line-clamp-3 text-sm wrap-anywhere whitespace-pre-line">{summary}</p>
        <p className="flex flex-wrap items-center gap-x-2 gap-y-0.5 text-xs text-muted">
          {pinned && (
            <span className="flex items-center gap-1 text-accent-soft-foreground">
              <Pin aria-hidden className="size-3" />
              {t('Pinned')}
            </span>
          )}
          <span className="flex min-w-0 items-center gap-1">
            <PlaceIcon aria-hidden className="size-3 shrink-0" />
            <span className="truncate">{projectLabel ?? t('Everywhere')}</span>
          </span>
          {category === 'feedback' && <SettingsBadge>{t('Feedback')}</SettingsBadge>}
          {category === 'reference' && <SettingsBadge>{t('Reference')}</SettingsBadge>}
          {lockedByUser && (
            <span
              className="flex items-center gap-1"
              title={t("Tidying up doesn't change what you wrote yourself.")}
            >
              <Lock aria-hidden className="size-3" />
              {t('Written by you')}
            </span>
          )}
          <RelativeTime iso={updatedAt} />
        </p>
      </div>
      {isCompact ? (
        <CompactActions {...props} isOpen={isAsking} onOpenChange={setAsking} />
      ) : (
        <WideActions {...props} isAsking={isAsking} onAskingChange={setAsking} />
      )}
    </li>
  )
}

/**
 * Holds no state of its own. Pin and edit act at once, and only delete asks first.
 */
function WideActions({
  entry: { pinned, id },
  isAsking,
  onAskingChange,
  onEdit,
  onPin,
  onDelete,
}: Props & { isAsking: boolean; onAskingChange: (isAsking: boolean) => void }) {
  // The buttons are transparent until the row is hovered or contains the focus, and stay visible
  // for coarse pointers, which can't hover. While the question is open the transparent class is
  // left out, since the pointer may leave the row on its way to the popover.
  return (
    <div
      className={`flex shrink-0 transition-opacity group-focus-within:opacity-100 group-hover:opacity-100 pointer-coarse:opacity-100 ${isAsking ? '' : 'opacity-0'}`}
    >
      <IconButton size="sm" tooltipDelay={300} label={pinned ? t('Unpin') : t('Pin')} onPress={onPin}>
        {pinned ? <PinOff /> : <Pin />}
      </IconButton>
      <IconButton size="sm" tooltipDelay={300} label={t('Edit')} data-memory-edit={id} onPress={onEdit}>
        <Pencil />
      </IconButton>
      <ConfirmPopover
        isOpen={isAsking}
        onOpenChange={onAskingChange}
        placement="bottom end"
        trigger={
          <IconButton size="sm" tooltipDelay={300} label={t('Delete')}>
            <Trash2 />
          </IconButton>
        }
        title={t('Delete this memory?')}
        body={t('Agents will forget it on all machines that share their memory.')}
        actions={[
          {
            label: t('Delete'),
            variant: 'danger',
            // The popover is controlled by the row's state, so it is closed explicitly before the
            // parent starts deleting.
            onPress: () => {
              onAskingChange(false)
              onDelete()
            },
          },
        ]}
      />
    </div>
  )
}

/**
 * Shows the actions and the delete question in the same sheet, by swapping the menu entries
 * instead of opening a second layer.
 */
function CompactActions({
  entry: { summary, pinned, id },
  isOpen,
  onOpenChange,
  onEdit,
  onPin,
  onDelete,
}: Props & { isOpen: boolean; onOpenChange: (isOpen: boolean) => void }) {
  // Marks the second step, in which the sheet offers only Delete and Cancel.
  const [isConfirming, setConfirming] = useState(false)
  // Keyed by the menu entry ids. The ids "ask" and "cancel" are left out on purpose, as neither
  // calls the parent.
  const actions: Record<string, () => void> = { pin: onPin, edit: onEdit, delete: onDelete }

  // Resets the question as well. This component stays mounted while the sheet is closed, so the
  // next opening would otherwise start at the delete question.
  function close(): void {
    onOpenChange(false)
    setConfirming(false)
  }
  // Deleting takes two choices: "ask" returns early and leaves the sheet open with the question,
  // then "delete" closes it and calls onDelete.
  function choose(choice: string): void {
    if (choice === 'ask') return setConfirming(true)
    // Closes first, so that the sheet is already told to go when onEdit opens the editor.
    close()
    // For "cancel" there is no action, so the optional call does nothing and closing was all that
    // was needed.
    actions[choice]?.()
  }

  return (
    <>
      <IconButton label={t('Actions')} data-memory-edit={id} onPress={() => onOpenChange(true)}>
        <EllipsisVertical />
      </IconButton>
      <MobileSheet isOpen={isOpen} label={summary} onClose={close}>
        <div className="m-sheet-head">
          <span className="line-clamp-2">{isConfirming ? t('Delete this memory?') : summary}</span>
        </div>
        <SheetMenuList
          entries={
            isConfirming
              ? [
                  { id: 'delete', label: t('Delete'), variant: 'danger' },
                  { id: 'cancel', label: t('Cancel') },
                ]
              : [
                  { id: 'pin', label: pinned ? t('Unpin') : t('Pin') },
                  { id: 'edit', label: t('Edit') },
                  { id: 'ask', label: t('Delete'), variant: 'danger' },
                ]
          }
          onChoose={choose}
        />
      </MobileSheet>
    </>
  )
}
