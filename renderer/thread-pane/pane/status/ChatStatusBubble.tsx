import type { ReactNode } from 'react'
import { createPortal } from 'react-dom'
import { FLOATING_PILL_CLASS } from '../../../shell/chrome/floatingGlass.ts'

/** A short status, such as "Connecting", shown at the left end of the row above the composer. */
export function ChatStatusBubble({ slot, children }: { slot: Element; children: ReactNode }) {
  return createPortal(
    <div
      data-chat-status-bubble
      className={`${FLOATING_PILL_CLASS} appears-late max-w-full whitespace-nowrap text-muted tabular-nums`}
    >
      {children}
    </div>,
    slot,
  )
}
