/*
 * Lays out the blocks of a plugin's details: a titled section around any content, and a row with a
 * name, a description and optional controls at its end. The row renders a list item, so its caller
 * must put it inside a list.
 */
import type { ReactNode } from 'react'

type SectionProps = {
  title: string
  /**
   * A count of 0 is shown; only undefined hides it.
   */
  count?: number
  description?: ReactNode
  children: ReactNode
}

export function PluginDetailSection({ title, count, description, children }: SectionProps) {
  return (
    <section aria-label={title} className="space-y-1 border-t border-separator pt-4">
      <h2 className="text-sm font-medium">
        {title} {count !== undefined && <span className="font-normal text-muted tabular-nums">{count}</span>}
      </h2>
      {description && <p className="text-xs text-muted">{description}</p>}
      {children}
    </section>
  )
}

type RowProps = {
  name: string
  /**
   * Lets a control among the children refer to the name as its label.
   */
  nameId?: string
  description?: string | undefined
  children?: ReactNode
}

/** A row for one skill or server of a plugin. */
export function PluginDetailRow({ name, nameId, description, children }: RowProps) {
  return (
    <li className="flex min-h-row items-center gap-3 py-1.5">
      <div className="min-w-0 flex-1">
        <p id={nameId} className="truncate text-sm">
          {name}
        </p>
        {description && (
          <p className="truncate text-xs text-muted" title={description}>
            {description}
          </p>
        )}
      </div>
      {children}
    </li>
  )
}
