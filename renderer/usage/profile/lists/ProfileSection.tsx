/*
 * Gives the lists of the profile a shared frame: a heading, an optional caption that wraps below
 * it when space is short, and the content.
 */
import type { ReactNode } from 'react'

type Props = { title: string; caption?: string | undefined; children: ReactNode }

export function ProfileSection({ title, caption, children }: Props) {
  return (
    <section className="flex min-w-0 flex-col gap-2">
      <header className="flex flex-wrap items-baseline justify-between gap-x-3">
        <h2 className="text-sm font-medium">{title}</h2>
        {caption && <span className="text-xs text-muted">{caption}</span>}
      </header>
      {children}
    </section>
  )
}

/**
 * These class names are shared by the lists, so their rows and empty messages keep the same height
 * and padding.
 */
export const EMPTY_LIST = 'flex min-h-row items-center px-3 py-2 text-sm text-muted'
export const LIST_ROW = 'flex min-h-row items-center gap-2 px-3 py-1.5 text-sm'
