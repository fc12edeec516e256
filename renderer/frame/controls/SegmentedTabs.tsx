import {
  Fragment,
  type KeyboardEvent,
  type ReactNode,
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
} from 'react'
import { shallow } from 'zustand/shallow'

export type SegmentedTab<Id extends string = string> = {
  id: Id
  label: string
  icon?: ReactNode
  trailing?: ReactNode | ((isActive: boolean) => ReactNode)
  disabled?: boolean
  /** Shown on hover while the tab is disabled. */
  disabledReason?: string
}

export type SegmentedTabsProps<Id extends string> = {
  tabs: readonly SegmentedTab<Id>[]
  active: Id
  onChange: (id: Id) => void
  /**
   * Called when a tab is pressed with a pointer, for example to return the focus to a text field. Not called
   * for keys, because keyboard users may want to go on to the next tab.
   */
  onPointed?: () => void
  ariaLabel: string
  className?: string
  equalWidth?: boolean
  /** Highlights the active label only once the moving highlight has reached it. */
  delayActiveText?: boolean
  shape?: 'pill' | 'rounded'
  transparent?: boolean
}

const ACTIVE_TEXT_DELAY_MS = 80

/** A row of choices, one of which is active. */
export function SegmentedTabs<Id extends string>(props: SegmentedTabsProps<Id>) {
  const { tabs, active, equalWidth, transparent, shape = 'pill', className = '' } = props
  const row = useRef<HTMLDivElement>(null)
  const settled = useSettledValue(active, ACTIVE_TEXT_DELAY_MS)
  const lit = props.delayActiveText && settled !== active ? undefined : active
  const enabled = tabs.filter((tab) => !tab.disabled)
  const position = Math.max(
    enabled.findIndex(({ id }) => id === active),
    0,
  )
  const radius = shape === 'pill' ? 'rounded-full' : 'rounded-md'

  function select(id: Id): void {
    if (id !== active) props.onChange(id)
    findTab(row.current, id)?.focus()
  }

  function handleKeyDown(event: KeyboardEvent): void {
    const [next, previous] = [(position + 1) % enabled.length, position - 1]
    const index = {
      ArrowRight: next,
      ArrowDown: next,
      ArrowLeft: previous,
      ArrowUp: previous,
      Home: 0,
      End: -1,
    }[event.key]
    const tab = index === undefined ? undefined : enabled.at(index)
    if (!tab) return
    event.preventDefault()
    select(tab.id)
  }

  return (
    <div
      ref={row}
      role="tablist"
      aria-label={props.ariaLabel}
      style={equalWidth ? { gridTemplateColumns: equalColumns(tabs.length) } : undefined}
      className={`relative ${equalWidth ? 'inline-grid' : 'inline-flex'} h-control items-center p-0.5 ${radius} ${transparent ? '' : 'bg-default-soft'} ${className}`}
    >
      <SegmentedTabsHighlight active={active} radius={radius} />
      {tabs.map(({ id, label, icon, trailing, disabled, disabledReason }, index) => (
        <Fragment key={id}>
          {index > 0 && (
            <span
              aria-hidden
              className={`h-3 w-px shrink-0 bg-separator transition-opacity ${id === active || tabs[index - 1]?.id === active ? 'opacity-0' : ''}`}
            />
          )}
          <button
            type="button"
            role="tab"
            data-tab-id={id}
            aria-selected={id === active}
            tabIndex={id === enabled[position]?.id ? 0 : -1}
            disabled={disabled}
            title={disabled ? disabledReason : undefined}
            onClick={({ detail }) => {
              select(id)
              if (detail > 0) props.onPointed?.()
            }}
            onKeyDown={handleKeyDown}
            className={`relative flex h-full min-w-0 items-center justify-center gap-1.5 px-2.5 text-xs font-medium whitespace-nowrap outline-focus transition-colors focus-visible:outline-2 enabled:hover:text-foreground disabled:opacity-45 [&>svg]:size-3.5 [&>svg]:shrink-0 ${radius} ${id === lit ? 'text-foreground' : 'text-muted'}`}
          >
            {icon}
            <span className="truncate">{label}</span>
            {typeof trailing === 'function' ? trailing(id === active) : trailing}
          </button>
        </Fragment>
      ))}
    </div>
  )
}

/** Columns as wide as the longest label, with a separator between them. */
const equalColumns = (count: number) => Array(count).fill('minmax(0, 1fr)').join(' auto ')

/** Returns a function for `trailing` that renders the count on a tab. */
export function tabCountTrailing(count: number): (isActive: boolean) => ReactNode {
  return (isActive) => <TabCountBadge count={count} isActive={isActive} />
}

function TabCountBadge({ count, isActive }: { count: number; isActive: boolean }) {
  const look = isActive ? 'bg-foreground/15 text-foreground' : 'bg-default-soft text-muted'
  return <span className={`rounded-full px-1.5 text-2xs font-medium tabular-nums ${look}`}>{count}</span>
}

type Place = { left: number; top: number; width: number; height: number }

function SegmentedTabsHighlight({ active, radius }: { active: string; radius: string }) {
  const highlight = useRef<HTMLSpanElement>(null)
  const glow = useRef<HTMLSpanElement>(null)
  const [place, setPlace] = useState<Place>()
  const shown = useRef(active)

  useLayoutEffect(() => {
    const row = highlight.current?.parentElement
    if (!row) return undefined
    const measure = () => {
      const tab = findTab(row, active)
      // The open page may have no tab, for example if it was opened from a menu.
      if (!tab) return setPlace(undefined)
      const next = {
        left: tab.offsetLeft,
        top: tab.offsetTop,
        width: tab.offsetWidth,
        height: tab.offsetHeight,
      }
      setPlace((last) => (shallow(last, next) ? last : next))
    }
    measure()
    if (shown.current !== active && !matchMedia('(prefers-reduced-motion: reduce)').matches) {
      glow.current?.animate({ opacity: [0, 0.8, 0], scale: [0.5, 1, 0.5], offset: [0, 0.32, 1] }, 250)
    }
    shown.current = active
    const observer = new ResizeObserver(measure)
    observer.observe(row)
    return () => observer.disconnect()
  }, [active])

  // While no tab is active, the highlight is hidden. When it appears again, it has no earlier position to
  // move from, so it isn't animated.
  return (
    <span
      ref={highlight}
      aria-hidden
      hidden={!place}
      style={place}
      className={`absolute bg-default-soft-hover transition-[left,top,width,height] duration-250 ease-[cubic-bezier(0.34,1.56,0.64,1)] ${radius}`}
    >
      <span
        ref={glow}
        className="absolute inset-x-[15%] inset-y-[5%] bg-radial from-foreground/20 to-transparent to-70% opacity-0 blur-xs"
      />
    </span>
  )
}

function findTab(row: HTMLElement | null, id: string): HTMLElement | null | undefined {
  return row?.querySelector<HTMLElement>(`[data-tab-id="${CSS.escape(id)}"]`)
}

function useSettledValue<Value>(value: Value, delayMs: number): Value {
  const [settled, setSettled] = useState(value)
  useEffect(() => {
    const timer = setTimeout(() => setSettled(value), delayMs)
    return () => clearTimeout(timer)
  }, [value, delayMs])
  return settled
}
