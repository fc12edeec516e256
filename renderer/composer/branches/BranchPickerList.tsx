import { type HTMLAttributes, type ReactNode, useLayoutEffect, useRef, useState } from 'react'
import { useResponsiveMenuMode } from '../../frame/controls/useResponsiveMenuMode.ts'
import { msg, t } from '../../frame/text/t.ts'
import type { BranchPickerItem, PickerBranch } from './listPickerBranches.ts'

const SECTIONS = { pinned: msg('Pinned'), local: msg('Local', 'branches'), remote: msg('Remote', 'branches') }
/** The number of rows to render. That is more than fit into any popover or sheet. */
const DRAWN_ROWS = 40
const ROWS_ABOVE = 8

type Props = {
  listboxId: string
  isLoading: boolean
  items: readonly BranchPickerItem[]
  selected: string
  active: string | undefined
  onActiveChange: (branch: string) => void
  onSelect: (branch: string) => void
  children: (branch: PickerBranch, optionProps: HTMLAttributes<HTMLElement>) => ReactNode
}

export function BranchPickerList({
  listboxId,
  isLoading,
  items,
  selected,
  active,
  onActiveChange,
  onSelect,
  children,
}: Props) {
  const { mobile } = useResponsiveMenuMode()
  const rowHeight = mobile ? 44 : 28
  const scroller = useRef<HTMLDivElement>(null)
  const hovered = useRef<string>(undefined)
  const [topRow, setTopRow] = useState(0)
  const reveal = useRef<string>(undefined)

  // Scroll to the active branch only when another one becomes active. Pinning moves the active branch to
  // another row, but the list must not scroll away under the pointer.
  useLayoutEffect(() => {
    const list = scroller.current
    if (!list || reveal.current === active) return
    reveal.current = active
    const index = items.findIndex((item) => item.type === 'branch' && item.id === active)
    if (index < 0 || hovered.current === active) return
    const top = (items[index - 1]?.type === 'header' ? index - 1 : index) * rowHeight
    list.scrollTop = Math.min(top, Math.max(list.scrollTop, (index + 1) * rowHeight - list.clientHeight))
  }, [active, items, rowHeight])

  if (items.length === 0)
    return (
      <p className="px-3 py-4 text-center text-muted">{isLoading ? t('Loading…') : t('No branches found')}</p>
    )
  const first = Math.max(0, Math.min(topRow - ROWS_ABOVE, items.length - DRAWN_ROWS))
  const drawn = items.slice(first, first + DRAWN_ROWS)
  const optionId = ({ id }: BranchPickerItem) => `${listboxId}-${id}`
  return (
    <div
      ref={scroller}
      tabIndex={-1}
      className="mb-1 min-h-0 overflow-y-auto px-1 outline-none"
      onScroll={({ currentTarget }) => setTopRow(Math.floor(currentTarget.scrollTop / rowHeight))}
    >
      {/*
       * Screen readers don't report buttons inside a list box. The options contain buttons, so they are
       * outside of the list box, which references them with `aria-owns`.
       */}
      <div
        id={listboxId}
        role="listbox"
        aria-label={t('Branches')}
        aria-owns={drawn.flatMap((item) => (item.type === 'branch' ? optionId(item) : [])).join(' ')}
      />
      <div style={{ height: items.length * rowHeight, paddingTop: first * rowHeight }}>
        {drawn.map((item) =>
          item.type === 'header' ? (
            <div
              key={`:${item.id}`}
              aria-hidden
              style={{ height: rowHeight }}
              className="flex items-center px-2 text-xs font-medium text-muted"
              // Keep the focus in the search field.
              onMouseDown={(event) => event.preventDefault()}
            >
              {t(SECTIONS[item.section])}
            </div>
          ) : (
            // oxlint-disable-next-line jsx-a11y/click-events-have-key-events, jsx-a11y/no-static-element-interactions -- the search field handles the keys
            <div
              key={item.id}
              data-active={item.id === active || undefined}
              style={{ height: rowHeight }}
              className="group/branch flex items-center gap-2 rounded-md pl-2 outline-none select-none data-active:bg-default"
              onClick={() => onSelect(item.id)}
              onPointerMove={({ pointerType, movementX, movementY }) => {
                if (pointerType !== 'mouse' || !(movementX || movementY)) return
                hovered.current = item.id
                onActiveChange(item.id)
              }}
              onPointerLeave={() => (hovered.current = undefined)}
            >
              {children(item.branch, {
                id: optionId(item),
                role: 'option',
                'aria-selected': item.id === selected,
              })}
            </div>
          ),
        )}
      </div>
    </div>
  )
}
