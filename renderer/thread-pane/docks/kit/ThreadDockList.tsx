/*
 * Lays out the lists in dock panels, with two kinds of row. One kind marks progress through steps,
 * and the other can carry a second button at its end. Both share the same row classes, and become
 * pressable only if they get a click handler. The list decides by placement whether it scrolls
 * itself or grows to its full height.
 */
import type { ComponentProps, ReactNode, Ref } from 'react'
import type { ThreadDockPlacement } from './dockContexts.tsx'

const GAPS = { none: '', px: 'gap-px', '0.5': 'gap-0.5', '1': 'gap-1' }

/**
 * Limits the height of a list above the composer, and makes it scroll. `--dock-list-height` changes the
 * limit.
 */
export const DOCK_SCROLL_CLASS =
  'max-h-[var(--dock-list-height,min(12rem,32vh))] overflow-y-auto overscroll-contain'

export function ThreadDockList(props: {
  placement?: ThreadDockPlacement
  collapsed?: boolean
  gap?: keyof typeof GAPS
  ref?: Ref<HTMLUListElement>
  children?: ReactNode
}) {
  const { placement = 'composer', collapsed = false, gap = 'none', ref, children } = props
  // In the right panel the list never limits its own height. Above the composer, a window 500px
  // high gives min(192px, 160px) = 160px at a root font size of 16px, unless the variable
  // overrides it.
  const scrolls = placement === 'composer' && !collapsed
  return (
    <div className={placement === 'right' ? 'border-t border-border p-1' : 'px-1 pb-1'}>
      <ul ref={ref} className={`flex flex-col ${GAPS[gap]} ${scrolls ? DOCK_SCROLL_CLASS : ''}`}>
        {children}
      </ul>
    </div>
  )
}

const ROW = 'flex min-h-(--control-height-sm) min-w-0 items-center gap-2 rounded-md px-2 text-left'
/**
 * The outline is drawn inside the row, because a scrolling list would cut off one drawn outside
 * its edge.
 */
const PRESSABLE = 'w-full -outline-offset-2 outline-focus hover:bg-default-soft focus-visible:outline-2'

export type ThreadDockListItemProps = Omit<ComponentProps<'li'>, 'onClick' | 'className'> & {
  isActive?: boolean
  isDone?: boolean
  rowKey?: string
  onClick?: () => void
}

export function ThreadDockListItem(props: ThreadDockListItemProps) {
  const { isActive, isDone, title, onClick, rowKey, children, ...item } = props
  // Done wins over active, so a row with both flags is muted and has no highlight.
  const tone = isDone ? 'text-muted' : isActive ? 'bg-accent-soft' : ''
  // Without a handler the `li` is the row itself. With one, a button fills the `li` and takes over
  // the title and the row classes, so that the row can be reached by keyboard.
  if (!onClick) {
    return (
      <li
        {...item}
        data-row-key={rowKey}
        title={title}
        aria-current={isActive ? 'step' : undefined}
        className={`shrink-0 ${ROW} ${tone}`}
      >
        {children}
      </li>
    )
  }
  return (
    <li {...item} data-row-key={rowKey} className={`shrink-0 rounded-md ${tone}`}>
      <button type="button" title={title} className={`${ROW} ${PRESSABLE}`} onClick={onClick}>
        {children}
      </button>
    </li>
  )
}

export type ThreadDockRowProps = {
  title?: string
  onClick?: () => void
  className?: string
  /** Icon of a button at the end of the row. Shown on hover, and always on touch devices. */
  action?: ReactNode
  actionLabel?: string
  actionTitle?: string
  onAction?: () => void
  isActionDisabled?: boolean
  children?: ReactNode
}

export function ThreadDockRow(props: ThreadDockRowProps) {
  const { title, onClick, className = '', action, actionLabel, actionTitle, onAction, children } = props
  // The action is positioned absolutely and takes no space in the layout. This padding keeps the
  // text from running under it, and applies on hover, on focus within the row and on touch
  // devices.
  const room = action ? 'group-focus-within/row:pr-8 group-hover/row:pr-8 pointer-coarse:pr-10' : ''
  const main = `quorvane-subagent-dock-row flex-1 ${ROW} ${room} ${className}`
  return (
    <li className="group/row relative flex shrink-0">
      {onClick ? (
        <button type="button" title={title} className={`${main} ${PRESSABLE}`} onClick={onClick}>
          {children}
        </button>
      ) : (
        <div title={title} className={main}>
          {children}
        </div>
      )}
      {action && (
        <button
          type="button"
          aria-label={actionLabel}
          title={actionTitle}
          disabled={props.isActionDisabled}
          className="quorvane-subagent-dismiss absolute top-1/2 right-0.5 grid size-(--control-height-sm) -translate-y-1/2 place-items-center rounded-md text-muted opacity-0 outline-focus group-hover/row:opacity-100 hover:text-foreground focus-visible:opacity-100 focus-visible:outline-2 disabled:pointer-events-none disabled:group-hover/row:opacity-40 pointer-coarse:opacity-100 [&_svg]:size-3.5"
          onClick={(event) => {
            // The row's main button is a sibling and wouldn't get this click anyway. This keeps it
            // from click handlers on elements around the row.
            event.stopPropagation()
            onAction?.()
          }}
        >
          {action}
        </button>
      )}
    </li>
  )
}
