/*
 * Draws the top row of a dock panel: icon, title, optional count and details, then actions. The
 * same content goes either into a button that toggles the panel or into a plain element. The
 * actions stay outside that button, since buttons can't be nested. Placement and sortability come
 * from context, and decide the height, the room for a drag handle and the labelling.
 */
import { type ComponentType, isValidElement, type ReactElement, type ReactNode, useId } from 'react'
import { keepFocusInPlace } from '../../../frame/util/keepFocusInPlace.ts'
import { useThreadDockPlacement, useThreadDockSortable } from './dockContexts.tsx'

export type ThreadDockHeaderProps = {
  /** An icon component gets the size and colour of the header's icons. An element keeps its own. */
  icon: ComponentType<{ className?: string }> | ReactElement
  iconClassName?: string
  title: string
  countLabel?: ReactNode
  actions?: ReactNode
  /** If set, the icon and the texts are a button that collapses and expands the panel. */
  collapse?: { collapsed: boolean; onToggle: () => void } | undefined
  stackedContent?: boolean
  children?: ReactNode
}

export function ThreadDockHeader({
  icon: Icon,
  iconClassName = 'text-muted',
  title,
  countLabel,
  actions,
  collapse,
  stackedContent = false,
  children,
}: ThreadDockHeaderProps) {
  // Above the composer, `aria-label` replaces the button's contents as its name. This id links the
  // count and the children as its description, which would otherwise go unread.
  const detailsId = useId()
  const isCard = useThreadDockPlacement() === 'right'
  // Keep the hook on the left of `&&`. On the right it would be skipped above the composer, and
  // hooks must run in the same order on each render.
  const hasHandle = useThreadDockSortable() && isCard
  // A plain truthiness test would hide a count of 0, which should be shown.
  const hasCount = countLabel !== undefined && countLabel !== null && countLabel !== false
  const hasDetails = hasCount || Boolean(children)
  const content = (
    <>
      <span aria-hidden className="grid size-4 shrink-0 place-items-center">
        {isValidElement(Icon) ? Icon : <Icon className={`size-3.5 ${iconClassName}`} />}
      </span>
      <span
        data-stacked={stackedContent || undefined}
        className={`flex min-w-0 flex-1 ${stackedContent ? 'flex-col' : 'items-baseline gap-2'}`}
      >
        <span className="max-w-full shrink-0 truncate font-semibold">{title}</span>
        {hasDetails && (
          <span id={detailsId} className="contents">
            {hasCount && <span className="truncate text-2xs text-muted tabular-nums">{countLabel}</span>}
            {children}
          </span>
        )}
      </span>
    </>
  )
  // The basis of 10rem gives stacked text a minimum share of the row. In a narrow panel the
  // actions then wrap below it instead of squeezing it.
  const contentClass = `flex min-w-0 flex-1 items-center gap-2 self-stretch text-left ${stackedContent ? 'basis-40' : ''}`
  return (
    <div
      className={`flex shrink-0 items-center gap-2 pr-1.5 ${isCard ? 'min-h-9' : 'min-h-[calc(var(--control-height-sm)+0.5rem)]'} ${hasHandle ? 'pl-7' : 'pl-3'} ${stackedContent ? 'flex-wrap justify-end py-2' : ''}`}
    >
      {collapse ? (
        <button
          type="button"
          // Only label the button above the composer. In the side panel, screen readers read everything that
          // the button shows.
          {...(!isCard && { 'aria-label': title, 'aria-describedby': hasDetails ? detailsId : undefined })}
          aria-expanded={!collapse.collapsed}
          className={`${contentClass} rounded-sm outline-focus focus-visible:outline-2`}
          onMouseDown={keepFocusInPlace}
          onClick={collapse.onToggle}
        >
          {content}
        </button>
      ) : (
        <div className={contentClass}>{content}</div>
      )}
      {actions && <div className="flex shrink-0 items-center gap-0.5">{actions}</div>}
    </div>
  )
}

export function ThreadDockCountBadge({
  className = '',
  children,
}: {
  className?: string
  children?: ReactNode
}) {
  return (
    <span
      className={`ml-auto shrink-0 rounded-full bg-default-soft px-1.5 text-2xs text-muted tabular-nums ${className}`}
    >
      {children}
    </span>
  )
}
