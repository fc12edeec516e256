/*
 * Puts a small heading above the content, with an optional control at its right end; the first
 * section in a container has no dividing line or top padding.
 */
import type { ReactNode } from 'react'

/** A section in the column beside the conversation. */
export function PrSidebarSection({
  title,
  action,
  children,
}: {
  title: string
  action?: ReactNode
  children: ReactNode
}) {
  return (
    <section className="flex flex-col gap-2 border-t border-separator py-4 first:border-t-0 first:pt-0">
      <header className="flex min-h-6 items-center gap-2">
        <h2 className="flex-1 text-xs font-medium text-muted">{title}</h2>
        {action}
      </header>
      {children}
    </section>
  )
}
