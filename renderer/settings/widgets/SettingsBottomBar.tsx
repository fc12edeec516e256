import type { ReactNode } from 'react'

/** Under a page: on which machine it works. Gone when its content has no choice to offer. */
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
