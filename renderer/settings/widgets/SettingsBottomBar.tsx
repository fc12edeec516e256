import type { ReactNode } from 'react'

/** The bar below a page in which the user selects the machine. Hidden while it is empty. */
export function SettingsBottomBar({ children }: { children: ReactNode }) {
  return (
    <div
      data-keep-clear-of-toasts
      className="flex shrink-0 justify-center border-t border-border p-2 empty:hidden"
    >
      {children}
    </div>
  )
}
