/*
 * Shows a visual over the whole window, with a title bar above a scrolling content area. It has no
 * open state of its own: it is open while it is mounted, and the parent must unmount it in
 * `onClose`.
 */
import { X } from 'lucide-react'
import type { ReactNode } from 'react'
import { Dialog, Heading, Modal, ModalOverlay } from 'react-aria-components/Modal'
import { useClosedByBack } from '../../frame/controls/closedByBack.ts'
import { IconButton } from '../../frame/controls/IconButton.tsx'
import { t } from '../../frame/text/t.ts'

type Props = { title: string; actions?: ReactNode; onClose: () => void; children: ReactNode }

/**
 * The close button, the overlay's own dismissal and going back all end in `onClose`. `actions` are
 * placed between the title and the close button.
 */
export function FullScreenVisual({ title, actions, onClose, children }: Props) {
  useClosedByBack(true, onClose)
  return (
    <ModalOverlay isOpen onOpenChange={onClose} className="fixed inset-0 z-(--z-index-overlay) bg-content">
      <Modal className="size-full">
        <Dialog className="flex size-full flex-col pt-[env(safe-area-inset-top)] text-sm outline-none">
          <div className="flex min-h-toolbar items-center gap-0.5 border-b border-border ps-4 pe-2">
            <Heading slot="title" className="min-w-0 flex-1 truncate font-medium">
              {title}
            </Heading>
            {actions}
            <IconButton label={t('Close full screen')} tooltip={false} onPress={onClose}>
              <X />
            </IconButton>
          </div>
          <div className="flex min-h-0 flex-1 flex-col overflow-y-auto">{children}</div>
        </Dialog>
      </Modal>
    </ModalOverlay>
  )
}
