/*
 * Asks the user to confirm the deletion of a thread, in a bottom sheet on phones and in a popover
 * next to the row elsewhere. Both share the title, the body, the checkbox and `handleDelete`, so a
 * change to the wording or to the deletion applies to both. Nothing is deleted here: the caller
 * does that in `onDelete` and removes the dialog in `onClose`.
 */
import { DontAskAgainCheckbox } from '../../frame/controls/DontAskAgainCheckbox.tsx'
import { useState } from 'react'
import { Button } from '../../frame/controls/Button.tsx'
import { ConfirmPopover } from '../../frame/controls/ConfirmPopover.tsx'
import { MobileSheet } from '../../frame/controls/sheet/MobileSheet.tsx'
import { rich } from '../../frame/text/rich.ts'
import { t } from '../../frame/text/t.ts'
import { useCompactLayout } from '../../runtime/values/viewport.ts'
import { setConfirmsThreadDeletes } from '../../threads/actions/removal/deletePreference.ts'
import {
  branchStays,
  type LossSearch,
  WorktreeLosses,
} from '../../threads/actions/worktrees/worktreeLosses.tsx'

type Props = {
  /**
   * Used only by the popover; the sheet ignores it.
   */
  anchorPosition: { x: number; y: number }
  /** Set if the worktree is deleted together with the thread. */
  worktreeBranch: string | undefined
  /**
   * Shown only together with `worktreeBranch`. If it is undefined, the text about the worktree
   * appears without the losses.
   */
  lossSearch: LossSearch | undefined
  /**
   * The element that gets the focus back after closing. It may have left the page by then.
   */
  returnFocusElement: HTMLElement | null | undefined
  onClose: () => void
  onDelete: () => void
}

export function ThreadDeleteConfirmation({
  anchorPosition,
  worktreeBranch,
  lossSearch,
  returnFocusElement,
  onClose,
  onDelete,
}: Props) {
  const isPhone = useCompactLayout()
  // Kept in local state until Delete is pressed, so cancelling with the box ticked changes no
  // preference.
  const [stopsAsking, setStopsAsking] = useState(false)
  const title = t('Delete this thread?')
  // With a worktree, the user is told about its branch and what would be lost. Otherwise the text
  // warns about the conversation alone.
  const body = worktreeBranch ? (
    <>
      {rich('Its worktree on {branch} will be deleted too.', {
        branch: <strong className="font-medium text-foreground">{worktreeBranch}</strong>,
      })}
      <div className="my-1.5">{lossSearch && <WorktreeLosses search={lossSearch} />}</div>
      {branchStays()}
    </>
  ) : (
    t("Its conversation will be deleted too. This can't be undone.")
  )
  const checkbox = (
    <DontAskAgainCheckbox checked={stopsAsking} onChange={setStopsAsking} fullWidth={isPhone} />
  )

  // Saves the preference before the deletion starts, so it is stored whatever `onDelete` leads to.
  function handleDelete(): void {
    if (stopsAsking) setConfirmsThreadDeletes(false)
    onDelete()
  }

  // Used by Cancel and by the sheet's own closing. The focus moves a frame after `onClose`, to
  // give the sheet time to go, and only if the element is still in the page.
  function handleSheetClose(): void {
    onClose()
    requestAnimationFrame(() => returnFocusElement?.isConnected && returnFocusElement.focus())
  }

  if (isPhone) {
    return (
      <MobileSheet label={title} onClose={handleSheetClose}>
        <div className="flex flex-col gap-2 px-4 pb-4">
          <h2 className="font-semibold">{title}</h2>
          <div className="text-muted wrap-anywhere">{body}</div>
          {checkbox}
          <div className="takes-no-hasty-press grid grid-cols-2 gap-2">
            <Button fullWidth variant="secondary" onPress={handleSheetClose}>
              {t('Cancel')}
            </Button>
            <Button fullWidth variant="danger" onPress={handleDelete}>
              {t('Delete')}
            </Button>
          </div>
        </div>
      </MobileSheet>
    )
  }
  // The popover receives `returnFocusElement` itself, so it calls plain `onClose` and not
  // `handleSheetClose`.
  return (
    <ConfirmPopover
      isOpen
      onOpenChange={(isOpen) => !isOpen && onClose()}
      title={title}
      body={body}
      anchorPosition={anchorPosition}
      returnFocusElement={returnFocusElement}
      placement="right"
      actions={[{ label: t('Delete'), variant: 'danger', onPress: handleDelete }]}
    >
      {checkbox}
    </ConfirmPopover>
  )
}
