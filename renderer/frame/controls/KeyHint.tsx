import type { ReactNode } from 'react'

/** A keyboard shortcut as the user reads it: "Ctrl+K", "⌘K", "Esc". */
export function KeyHint({ children, className = '' }: { children: ReactNode; className?: string }) {
  return (
    <kbd
      className={`inline-flex h-4.5 min-w-4.5 shrink-0 items-center justify-center rounded-sm bg-default-soft px-1 font-sans text-2xs whitespace-nowrap text-muted ${className}`}
    >
      {children}
    </kbd>
  )
}
