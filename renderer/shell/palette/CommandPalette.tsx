import { useEffect, useRef } from 'react'
import { Dialog } from 'react-aria-components/Dialog'
import { Modal, ModalOverlay } from 'react-aria-components/Modal'
import { t } from '../../frame/text/t.ts'
import { useDragSource } from '../drag/dragState.ts'
import { CommandPaletteBody } from './CommandPaletteBody.tsx'
import { usePaletteStore } from './usePaletteStore.ts'

/** The window's search for everything. Each opening starts afresh. */
export function CommandPalette() {
  return usePaletteStore((state) => state.isOpen) && <PaletteDialog />
}

function PaletteDialog() {
  const close = usePaletteStore((state) => state.close)
  const isDragging = useDragSource()?.type === 'thread'
  const hasDragged = useRef(false)
  useEffect(() => {
    if (isDragging) hasDragged.current = true
    else if (hasDragged.current) close()
  }, [isDragging, close])

  return (
    <ModalOverlay
      isOpen
      isDismissable
      onOpenChange={close}
      // The dragged row has to stay mounted, so the palette only steps out of the way.
      className={`quorvane-no-drag fixed inset-0 z-70 flex items-start justify-center bg-backdrop px-2 pt-[min(12vh,80px)] backdrop-blur-xs ${isDragging ? 'pointer-events-none opacity-0' : ''}`}
    >
      <Modal className="w-full max-w-[720px]">
        <Dialog
          aria-label={t('Search')}
          data-overlay-surface=""
          className="flex max-h-[min(720px,82dvh)] flex-col overflow-hidden rounded-panel bg-overlay text-sm text-foreground shadow-overlay outline-none"
        >
          <CommandPaletteBody />
        </Dialog>
      </Modal>
    </ModalOverlay>
  )
}
