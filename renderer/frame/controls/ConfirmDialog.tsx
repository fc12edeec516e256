/*
 * Renders a modal question whose open state belongs to the caller. Cancelling or dismissing it
 * calls onClose, and confirming calls onConfirm alone, so the dialog stays open until the caller
 * changes isOpen. The variant of the confirm button also decides which button has the focus at
 * first.
 */
import { AlertDialog } from '@heroui/react/alert-dialog'
import type { ComponentProps, ReactNode } from 'react'
import { t } from '../text/t.ts'
import { useClosedByBack } from './closedByBack.ts'
import { Button, type ButtonProps } from './Button.tsx'

export interface ConfirmDialogProps {
  isOpen: boolean
  title: string
  body: ReactNode
  /** Set it for a body that contains code. */
  isWide?: boolean
  confirmLabel: string
  /**
   * Without it, the button shows the translated "Cancel".
   */
  cancelLabel?: string
  /**
   * Omitted or 'danger', it puts the initial focus on the cancel button. Any other variant puts it
   * on the confirm button.
   */
  confirmVariant?: ButtonProps['variant']
  /**
   * Independent of confirmVariant. Both default to 'danger', so a harmless question has to set
   * both.
   */
  status?: ComponentProps<typeof AlertDialog.Icon>['status']
  /**
   * Blocks only the confirm button. Cancelling still works, so onClose can arrive while the action
   * is running.
   */
  isPending?: boolean
  onConfirm: () => void
  onClose: () => void
}

/** Asks the user before something is lost. The caller closes the dialog once the action has finished. */
export function ConfirmDialog({
  isOpen,
  title,
  body,
  isWide = false,
  confirmLabel,
  cancelLabel,
  confirmVariant = 'danger',
  status = 'danger',
  isPending = false,
  onConfirm,
  onClose,
}: ConfirmDialogProps) {
  useClosedByBack(isOpen, onClose)
  // Enter confirms a harmless action only, so that it never deletes anything by itself.
  const isHarmless = confirmVariant !== 'danger'
  return (
    <AlertDialog.Backdrop
      isOpen={isOpen}
      onOpenChange={(open) => !open && onClose()}
      isKeyboardDismissDisabled={false}
    >
      <AlertDialog.Container size={isWide ? 'lg' : 'sm'} placement="center">
        <AlertDialog.Dialog>
          <AlertDialog.Header data-direct-alert-icon="">
            <AlertDialog.Icon status={status} />
            <AlertDialog.Heading>{title}</AlertDialog.Heading>
          </AlertDialog.Header>
          <AlertDialog.Body>{body}</AlertDialog.Body>
          <AlertDialog.Footer data-keep-clear-of-toasts="">
            <Button slot="close" variant="ghost" autoFocus={!isHarmless}>
              {cancelLabel ?? t('Cancel')}
            </Button>
            <Button
              variant={confirmVariant}
              autoFocus={isHarmless}
              isPending={isPending}
              isDisabled={isPending}
              onPress={onConfirm}
            >
              {confirmLabel}
            </Button>
          </AlertDialog.Footer>
        </AlertDialog.Dialog>
      </AlertDialog.Container>
    </AlertDialog.Backdrop>
  )
}
