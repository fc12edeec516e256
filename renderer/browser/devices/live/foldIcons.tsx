/*
 * Draws three line icons for the positions of a foldable device. They share one wrapper that sets
 * the size and strokes in the current text colour. The wrapper is hidden from screen readers, so a
 * control needs its own label.
 */
import type { ReactNode } from 'react'

const LineIcon = ({ children }: { children: ReactNode }) => (
  <svg
    aria-hidden
    viewBox="0 0 24 24"
    width={24}
    height={24}
    fill="none"
    stroke="currentColor"
    strokeWidth={2}
    strokeLinecap="round"
    strokeLinejoin="round"
  >
    {children}
  </svg>
)

export const FoldClosedIcon = () => (
  <LineIcon>
    <rect x="7" y="3" width="9" height="18" rx="2" />
    <path d="M19.5 5v14" />
  </LineIcon>
)

export const FoldHalfOpenIcon = () => (
  <LineIcon>
    <path d="M12 6v15" />
    <path d="M12 6 4.5 3.5A1 1 0 0 0 3 4.4v12.4a1 1 0 0 0 .7 1L12 21l8.3-3.2a1 1 0 0 0 .7-1V4.4a1 1 0 0 0-1.5-.9L12 6Z" />
  </LineIcon>
)

export const FoldOpenIcon = () => (
  <LineIcon>
    <rect x="3" y="4" width="18" height="16" rx="2" />
    <path d="M12 4v2.5M12 17.5V20" />
  </LineIcon>
)
