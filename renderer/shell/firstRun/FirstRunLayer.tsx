import type { ReactNode } from 'react'
import { Dialog } from 'react-aria-components/Dialog'
import { Modal } from 'react-aria-components/Modal'
import { WelcomeBackdrop } from './WelcomeBackdrop.tsx'

type Props = {
  isOpen: boolean
  label: string
  /** Called when the user presses Escape. Without this function, Escape doesn't close the layer. */
  onClose?: () => void
  children: ReactNode
}

/** Covers the window without a transition, traps the focus, and fades out when it closes. */
export function FirstRunLayer({ isOpen, label, onClose, children }: Props) {
  return (
    <Modal
      isOpen={isOpen}
      onOpenChange={onClose}
      isKeyboardDismissDisabled={!onClose}
      className="fixed inset-0 z-45 data-exiting:pointer-events-none data-exiting:animate-[quorvane-fade-out_200ms_ease-out]"
    >
      <Dialog aria-label={label} className="size-full outline-none">
        <WelcomeBackdrop>{children}</WelcomeBackdrop>
      </Dialog>
    </Modal>
  )
}
