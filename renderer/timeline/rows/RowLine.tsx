import { ChevronRight, type LucideIcon } from 'lucide-react'
import { createContext, useContext, useEffect, useState, type ComponentProps, type ReactNode } from 'react'
import { useItemMarkdownContext } from '../ItemMarkdownContext.ts'

/** The styles of a single muted line in the conversation. */
export const LINE =
  'flex min-h-6 max-w-full min-w-0 items-center gap-2 text-chat-meta text-muted pointer-coarse:min-h-8'
/** The styles of the content below a line, aligned with the line's text. */
export const LINE_BODY = 'mt-1 mb-1.5 min-w-0 sm:ms-5.5'

export function LineIcon({ icon: Icon, ...props }: { icon: LucideIcon } & ComponentProps<LucideIcon>) {
  return <Icon {...props} className={`size-3.5 shrink-0 ${props.className ?? ''}`} />
}

export function LineSeparator() {
  return <span aria-hidden className="shrink-0 opacity-60 before:content-['·']" />
}

/**
 * A line of the conversation that the user can press. It expands the content below it or, without
 * `isExpanded`, opens something elsewhere.
 */
export function LineButton({
  isExpanded,
  children,
  ...props
}: ComponentProps<'button'> & { isExpanded?: boolean }) {
  const presence =
    isExpanded === false ? 'not-group-hover/line:not-group-focus-visible/line:pointer-fine:opacity-0' : ''
  return (
    <button
      type="button"
      aria-expanded={isExpanded}
      {...props}
      className={`group/line ${LINE} rounded-sm text-start outline-offset-2 outline-focus transition-colors hover:text-foreground focus-visible:outline-2`}
    >
      {children}
      <ChevronRight
        className={`-ms-1 size-3.5 shrink-0 transition ${isExpanded ? 'rotate-90' : ''} ${presence}`}
      />
    </button>
  )
}

/** A line about the conversation itself, such as a change of the model. */
export function StatementRow({
  icon,
  children,
  ...props
}: {
  icon: LucideIcon
  children: ReactNode
  'data-testid'?: string
}) {
  return (
    <div className={LINE} {...props}>
      <LineIcon icon={icon} />
      <span className="min-w-0 truncate">{children}</span>
    </div>
  )
}

/**
 * Called by the rows of a group when they open or close. While the user reads an open row, the group isn't
 * animated.
 */
export const RowOpenContext = createContext<((isOpen: boolean) => void) | undefined>(undefined)

/**
 * Whether a row is open, and a function to toggle it. Rows start closed, and notify the list and their group
 * of each change.
 */
export function useRowDisclosure(): [boolean, () => void] {
  const [isOpen, setOpen] = useState(false)
  const context = useItemMarkdownContext()
  const onRowOpenChange = useContext(RowOpenContext)
  useEffect(() => {
    if (!isOpen) return undefined
    onRowOpenChange?.(true)
    return () => onRowOpenChange?.(false)
  }, [isOpen, onRowOpenChange])
  function toggle(): void {
    setOpen(!isOpen)
    context?.onContentHeightChange?.()
  }
  return [isOpen, toggle]
}
