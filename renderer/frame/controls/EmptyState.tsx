import type { LucideIcon } from 'lucide-react'
import type { ReactNode } from 'react'

export interface EmptyStateProps {
  icon?: LucideIcon
  /** One sentence. */
  title: ReactNode
  description?: ReactNode
  /** One or two buttons that lead out of the empty state. */
  children?: ReactNode
  className?: string
}

/** Fills an area that has nothing to show, because it is empty, failed to load or is offline. */
export function EmptyState({ icon: Icon, title, description, children, className = '' }: EmptyStateProps) {
  return (
    <div className={`flex size-full flex-col items-center justify-center gap-3 p-6 text-center ${className}`}>
      {Icon && <Icon aria-hidden className="size-6 shrink-0 text-muted" />}
      <div className="flex w-full max-w-sm flex-col gap-1 text-sm wrap-break-word">
        <p className={description ? 'font-medium' : 'text-muted'}>{title}</p>
        {description && <p className="text-muted">{description}</p>}
      </div>
      {children && <div className="flex flex-wrap items-center justify-center gap-2">{children}</div>}
    </div>
  )
}
