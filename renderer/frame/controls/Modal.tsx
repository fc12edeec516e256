import { Modal as KitModal } from '@heroui/react/modal'
import type { ComponentProps, ReactNode } from 'react'
import { t } from '../text/t.ts'
import { useClosedByBack } from './closedByBack.ts'

export interface ModalProps {
  isOpen: boolean
  onOpenChange: (isOpen: boolean) => void
  title?: ReactNode
  /** Names the dialog where it has no visible title. */
  'aria-label'?: string
  footer?: ReactNode
  size?: ComponentProps<typeof KitModal.Container>['size']
  /** Whether a press outside closes the dialog. */
  isDismissable?: boolean
  isKeyboardDismissDisabled?: boolean
  /** While something runs that can't be cancelled, nothing closes the dialog. */
  isLocked?: boolean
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
  isDismissable = true,
  isKeyboardDismissDisabled = false,
  isLocked = false,
  className,
  children,
}: ModalProps) {
  const ignoresEscape = isKeyboardDismissDisabled || isLocked
  // Like a press outside, the gesture is easily made by mistake.
  useClosedByBack(isOpen, () => !isDismissable || ignoresEscape || onOpenChange(false))
  return (
    <KitModal.Backdrop
      isOpen={isOpen}
      onOpenChange={onOpenChange}
      isDismissable={isDismissable && !isLocked}
      isKeyboardDismissDisabled={ignoresEscape}
    >
      <KitModal.Container size={size} placement="center" scroll="inside">
        <KitModal.Dialog aria-label={label} className={className}>
          {title !== undefined && (
            <KitModal.Header>
              <KitModal.Heading>{title}</KitModal.Heading>
            </KitModal.Header>
          )}
          <KitModal.Body>{children}</KitModal.Body>
          {footer !== undefined && <KitModal.Footer>{footer}</KitModal.Footer>}
          {!isLocked && <KitModal.CloseTrigger aria-label={t('Close')} />}
        </KitModal.Dialog>
      </KitModal.Container>
    </KitModal.Backdrop>
  )
}
