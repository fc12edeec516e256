import type { ReactNode } from 'react'

/** The heading of a group of options, in a popover or a sheet. */
export function OptionsHeader({ children }: { children: ReactNode }) {
  return <div className="px-3 pt-2 text-xs font-medium text-muted in-[.m-sheet]:px-2">{children}</div>
}
