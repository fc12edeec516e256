import { Modal as KitModal } from '@heroui/react/modal'
import { type ComponentProps, type ReactNode, useState } from 'react'
import { t } from '../text/t.ts'
import { askToDiscard } from './askToDiscard.ts'
import { useClosedByBack } from './closedByBack.ts'
import { keepButtonsInPlace } from './keepButtonsInPlace.ts'
import { EditedFormsContext, useConfirmBeforeLeaving } from './leavePage.ts'
import { useClosingPress } from './useClosingPress.ts'

export interface ModalProps {
  isOpen: boolean
  onOpenChange: (isOpen: boolean) => void
  title?: ReactNode
  /** The accessible name of a dialog without a visible title. */
  'aria-label'?: string
  footer?: ReactNode
  size?: ComponentProps<typeof KitModal.Container>['size']
  /**
   * Whether closing the dialog would lose typed text. If so, a press outside does nothing, and other ways to
   * close it ask first.
   */
  isEdited?: boolean
  isKeyboardDismissDisabled?: boolean
  /** Keeps the dialog open while something runs that can't be cancelled. */
  isLocked?: boolean
  /** Set while something runs that closing the dialog cancels. A press outside then does nothing. */
  isBusy?: boolean
  className?: string
  children?: ReactNode
}

export function Modal({
  isOpen,
  onOpenChange,
  title,
  'aria-label': label,
  footer,
  size = 'md',
  isEdited: hasEditedText = false,
  isKeyboardDismissDisabled = false,
  isLocked = false,
  isBusy = false,
  className,
  children,
}: ModalProps) {
  const [editedForms, setEditedForms] = useState(0)
  const isEdited = hasEditedText || editedForms > 0
  const ignoresEscape = isKeyboardDismissDisabled || isLocked
  async function close() {
    if (!isEdited || (await askToDiscard())) onOpenChange(false)
  }
  const closesAtPress = useClosingPress(isOpen)
  useClosedByBack(isOpen, () => void (ignoresEscape || close()))
  useConfirmBeforeLeaving(isOpen && isEdited, () => isLocked || onOpenChange(false))
  return (
    <KitModal.Backdrop
      isOpen={isOpen}
      onOpenChange={(opens) => void (opens || close())}
      isDismissable={!isEdited && !isLocked && !isBusy}
      shouldCloseOnInteractOutside={closesAtPress}
      isKeyboardDismissDisabled={ignoresEscape}
    >
      <KitModal.Container size={size} placement="center" scroll="inside">
        <KitModal.Dialog aria-label={label} className={className}>
          {title !== undefined && (
            <KitModal.Header>
              <KitModal.Heading>{title}</KitModal.Heading>
            </KitModal.Header>
          )}
          <KitModal.Body>
            <EditedFormsContext value={setEditedForms}>{children}</EditedFormsContext>
          </KitModal.Body>
          {footer !== undefined && (
            <KitModal.Footer ref={keepButtonsInPlace} data-keep-clear-of-toasts="">
              {footer}
            </KitModal.Footer>
          )}
          {!isLocked && <KitModal.CloseTrigger aria-label={t('Close')} />}
        </KitModal.Dialog>
      </KitModal.Container>
    </KitModal.Backdrop>
  )
}
