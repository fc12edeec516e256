/*
 * Draws the menu's items as an absolutely positioned, windowed listbox. Items pass through the
 * drag hook, whose possibly reordered `drag.items` feed the layout; the layout then supplies row
 * positions, the scroll window and the sticky header. The active row isn't stored but derived on
 * each render from the drag, the cursor, the selection and the first row. Keys may come from the
 * list itself or through the ref handle while the focus stays in a search field, so the active id
 * is also reported to the parent.
 */
import { Check } from 'lucide-react'
import {
  type KeyboardEvent,
  type MouseEvent,
  type PointerEvent,
  type Ref,
  useEffect,
  useImperativeHandle,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from 'react'
import { Tooltip, TooltipTrigger } from 'react-aria-components/Tooltip'
import type { ModelPick } from '../../contracts/records/agents/modelPicks.ts'
import { t } from '../../frame/text/t.ts'
import { MenuHeader } from './MenuHeader.tsx'
import { buildMenuListLayout, type MenuRow, offsetRevealing, rowIndexAt } from './menuListLayout.ts'
import {
  MenuRowActions,
  MenuRowContent,
  menuRowLabel,
  menuRowTooltip,
  RowActionsSpace,
} from './MenuRowContent.tsx'
import { type CrewItem, isSelectableItem, type ModelItem, type ModelMenuItem } from './modelMenuItem.ts'
import { useFavoriteDrag } from './useFavoriteDrag.ts'

const MAX_HEIGHT = 288
/**
 * Pixels below the last row. Added to both the viewport and the content height, so that a short
 * list fits exactly and doesn't scroll.
 */
const END_GAP = 4
/**
 * The window starts this many rows above the first visible one. With 28 px rows in a 288 px
 * viewport, a page is 11 rows, so 11 + 14 = 25 rows are drawn: 6 above, 11 visible and 8 below.
 */
const ROWS_ABOVE = 6
const SPARE_ROWS = 14
/**
 * Ignore the pointer for a moment after opening. If the menu opens under a moving pointer, the active row
 * would otherwise change.
 */
const POINTER_GUARD_MS = 150
const TOOLTIP_DELAY_MS = 1000

/** Keeps the focus in the search field, also after a click on a header. */
const keepFocus = (event: MouseEvent) => event.preventDefault()

export type ModelMenuListboxHandle = { moveActive: (step: number) => void; selectActive: () => void }

type Props = {
  ref?: Ref<ModelMenuListboxHandle>
  domIdPrefix: string
  items: readonly ModelMenuItem[]
  /**
   * The search text that `items` match. A new text makes the first row active, an empty one the selected
   * model.
   */
  search: string
  selectedKeys: ReadonlySet<string>
  modelRowHeight: number
  mobile: boolean
  mobileExpanded: boolean
  ariaLabel?: string
  modelFastEnabled: (agentKind: string, modelId: string) => boolean
  /**
   * Gets undefined when no row is active and on unmount. Must keep its identity between renders,
   * because the effect that calls it depends on it.
   */
  onActiveChange: (id: string | undefined) => void
  onSelect: (item: ModelMenuItem) => void
  onToggleFavorite: (item: ModelItem | CrewItem) => void
  onRemoveRecent: (item: ModelItem | CrewItem) => void
  onReorderFavorites: (favorites: ModelPick[]) => void
}

/** Renders only the rows near the viewport, so that thousands of models are as fast as fifty. */
export function ModelMenuListbox({ ref, modelRowHeight, ...props }: Props) {
  const { domIdPrefix, search, selectedKeys, mobile, mobileExpanded, onActiveChange, onSelect } = props
  const scroller = useRef<HTMLDivElement>(null)
  const list = useRef<HTMLDivElement>(null)
  // Read once per mount, so the pointer guard starts again if the list is unmounted for an empty
  // result and comes back.
  const [openedAt] = useState(() => performance.now())
  const drag = useFavoriteDrag(props.items, modelRowHeight, props.onReorderFavorites)
  // Built from `drag.items`, not `props.items`, so that rows move while a favourite is dragged.
  const layout = useMemo(() => buildMenuListLayout(drag.items, modelRowHeight), [drag.items, modelRowHeight])
  const { rows, selectable, totalHeight } = layout

  // Holds an id instead of a row, because rows are rebuilt when the items change. `by` decides
  // whether the list scrolls to the row.
  const [cursor, setCursor] = useState<{ id: string; search: string; by: 'keys' | 'pointer' }>()
  // A cursor set under another search text is ignored here, so no effect has to reset it.
  const moved = cursor?.search === search ? cursor : undefined
  const activeId = drag.draggedId ?? moved?.id
  // The first match wins: the dragged or moved-to row, then a selected model if the search is
  // blank, then the first row. An id that has left the list falls through to the next case.
  // Undefined if nothing can be selected.
  const active =
    selectable.find(({ item }) => item.id === activeId) ??
    selectable.find(({ item }) => !search.trim() && selectedKeys.has(item.id)) ??
    selectable[0]
  useEffect(() => {
    onActiveChange(active?.item.id)
    return () => onActiveChange(undefined)
  }, [active?.item.id, onActiveChange])

  // A `totalHeight` of 84 gives 88 px; a long list stops at the cap.
  const viewportHeight = Math.min(totalHeight + END_GAP, mobileExpanded ? window.innerHeight : MAX_HEIGHT)
  // Counts in model rows, rounded up: 288 / 28 gives 11. At least 1, because it also sets the size
  // of the window.
  const pageSize = Math.max(1, Math.ceil(viewportHeight / modelRowHeight))
  // There is no element to measure on the first render, so estimate the scroll position that
  // centres the active row. With a top of 1000 and a viewport of 288, that is 856.
  const [firstIndex, setFirstIndex] = useState(() =>
    rowIndexAt(layout, (active?.top ?? 0) - viewportHeight / 2),
  )
  const syncWindow = () => setFirstIndex(rowIndexAt(layout, scroller.current?.scrollTop ?? 0))

  // The search and cursor that the effect below last handled. Undefined at first, so that mounting
  // counts as a new search and centres the active row.
  const revealed = useRef<{ search: string; moved: typeof moved }>(undefined)
  // Runs before the browser paints, so that the list never shows at the old scroll position. A
  // pointer cursor doesn't scroll, or rows would slide away under the pointer.
  useLayoutEffect(() => {
    const element = scroller.current
    if (!element || !active) return
    const { scrollTop, clientHeight } = element
    // Centre the row: top 1000 and height 28 in a 288 px viewport give 1000 - 130 = 870. The
    // browser limits the value to the scrollable range.
    if (revealed.current?.search !== search)
      element.scrollTop = active.top - (clientHeight - active.height) / 2
    else if (drag.draggedId || (moved !== revealed.current.moved && moved?.by === 'keys')) {
      // Each key press creates a new cursor object, so comparing identities tells a new press from
      // a mere layout change. Without that check, a changed list would pull the user back to the
      // active row after they had scrolled away.
      element.scrollTop = offsetRevealing(active, scrollTop, clientHeight)
    }
    revealed.current = { search, moved }
    // Update the window now, because the scroll event comes later, and doesn't come at all if only
    // the layout changed. Reads `scrollTop` back, as the browser may have limited it.
    setFirstIndex(rowIndexAt(layout, element.scrollTop))
  }, [layout, active, moved, search, drag.draggedId])

  // Counts in selectable rows, so headers are skipped, and stops at both ends without wrapping.
  // From position 3 of 5 rows, a step of 10 gives min(13, 4) = 4, and -Infinity gives 0. Does
  // nothing if the list is empty.
  function moveActive(step: number): void {
    const row = selectable[Math.max(0, Math.min((active?.position ?? 0) + step, selectable.length - 1))]
    if (row) setCursor({ id: row.item.id, search, by: 'keys' })
  }
  const selectActive = () => active && onSelect(active.item)
  // Has no dependency list, so the handle is renewed on each render and its methods see the
  // current active row.
  useImperativeHandle(ref, () => ({ moveActive, selectActive }))

  function handleKeyDown(event: KeyboardEvent): void {
    // One row less than a page, so that a row of the previous page stays in view: 10 for a page of
    // 11.
    const page = Math.max(1, pageSize - 1)
    const steps: Record<string, number> = {
      ArrowDown: 1,
      ArrowUp: -1,
      PageDown: page,
      PageUp: -page,
      Home: -Infinity,
      End: Infinity,
    }
    const step = steps[event.key]
    if (step !== undefined) {
      // Move the focus back to the list, because it may be on a button of the row that is no longer active.
      list.current?.focus({ preventScroll: true })
      moveActive(step)
    } else if ((event.key === 'Enter' || event.key === ' ') && event.target === list.current) selectActive()
    else return
    // Reached only for handled keys. Enter or space on a button inside the list returns above, so
    // the button still gets its own click.
    event.preventDefault()
  }

  function handlePointerMove({ item }: MenuRow, { movementX, movementY, pointerType }: PointerEvent): void {
    if (mobile || pointerType === 'touch' || drag.draggedId || item === active?.item) return
    // Scrolling with the keys can move rows under a resting pointer and cause events without
    // movement. They must not take the active row away from the keyboard.
    if ((movementX || movementY) && performance.now() - openedAt > POINTER_GUARD_MS) {
      setCursor({ id: item.id, search, by: 'pointer' })
    }
  }

  // `firstIndex` may be left over from a longer list. With index 40 and 10 rows left, this gives 9
  // - 6 = 3. An empty list gives 0.
  const start = Math.max(0, Math.min(firstIndex, rows.length - 1) - ROWS_ABOVE)
  // The slice is a new array, so the push below doesn't change the memoised layout.
  const drawn = rows.slice(start, start + pageSize + SPARE_ROWS)
  // Always render the active row, because screen readers refer to it, and it may be dragged.
  if (active && !drawn.includes(active)) drawn.push(active)
  const { header, subHeader } = rows[Math.min(firstIndex, rows.length - 1)] ?? {}
  // A list with a single provider can have sub-headers without a header above them, so the
  // sub-header then sticks alone.
  const stuck = header ?? subHeader
  // On mobile the pointer doesn't set the cursor, so the active row is highlighted only after a
  // move through `moveActive`.
  const showsActive = !mobile || moved !== undefined

  function renderRow(row: MenuRow) {
    const { item, top, height } = row
    if (!isSelectableItem(item)) {
      // The sticky copy has z-10. Other section headers pass over it as they scroll by, while the
      // header it copies stays beneath it.
      const layer = item === header || item.type === 'header-sub' ? '' : 'z-20'
      return (
        <div key={item.id} aria-hidden className={`absolute inset-x-0 ${layer}`} style={{ top }}>
          <MenuHeader item={item} />
        </div>
      )
    }
    const isActive = row === active && showsActive
    const isSelected = selectedKeys.has(item.id)
    const isFast =
      item.type === 'model' &&
      item.supportsFast === true &&
      props.modelFastEnabled(item.providerKind, item.modelId)
    return (
      // oxlint-disable-next-line jsx-a11y/click-events-have-key-events, jsx-a11y/interactive-supports-focus -- the list has the focus and handles the keys
      <div
        key={item.id}
        id={`${domIdPrefix}-${item.id}`}
        role="option"
        aria-label={menuRowLabel(item, isFast)}
        aria-selected={isSelected}
        aria-posinset={row.position + 1}
        aria-setsize={selectable.length}
        data-active={isActive || undefined}
        className={`absolute inset-x-0 flex items-center gap-2 rounded-md px-2 select-none data-active:bg-default ${mobile ? 'text-base active:bg-default' : ''} ${item.id === drag.draggedId ? 'ring-1 ring-accent ring-inset' : ''}`}
        style={{ top, height }}
        onPointerMove={(event) => handlePointerMove(row, event)}
        onClick={() => onSelect(item)}
      >
        <MenuRowContent item={item} isFast={isFast} />
        {isSelected && <Check aria-hidden className="size-3.5 shrink-0 text-accent" />}
        {item.type !== 'new-crew' && <RowActionsSpace item={item} canDrag={drag.canDrag(item)} />}
      </div>
    )
  }

  /**
   * Rendered on top of the row instead of inside it, because screen readers ignore buttons inside an option.
   */
  function renderActions(row: MenuRow) {
    const { item, top, height } = row
    // Headers and the row for a new crew have no actions.
    if (item.type !== 'model' && item.type !== 'crew') return null
    return (
      <MenuRowActions
        key={item.id}
        item={item}
        rowId={`${domIdPrefix}-${item.id}`}
        style={{ top, height }}
        isActive={row === active && showsActive}
        mobile={mobile}
        dragHandle={
          item.type === 'model' && drag.canDrag(item)
            ? { ...drag.handleProps(item), 'aria-describedby': `${domIdPrefix}-drag-help` }
            : undefined
        }
        onPointerMove={(event) => handlePointerMove(row, event)}
        onToggleFavorite={props.onToggleFavorite}
        onRemoveRecent={props.onRemoveRecent}
      />
    )
  }

  // Requires a moved cursor, so that merely opening the menu shows no tooltip for the selected
  // model.
  const tooltip =
    !mobile &&
    moved &&
    !drag.draggedId &&
    active &&
    isSelectableItem(active.item) &&
    menuRowTooltip(active.item)
  // The actions are siblings of the listbox within the same relative box, so the same `top` values
  // line them up with their rows. The sticky header has no height and shifts nothing. The status
  // element stays mounted, because screen readers announce changes to an existing one.
  return (
    <>
      <div
        ref={scroller}
        role="presentation"
        data-mobile={mobile || undefined}
        className="quorvane-model-menu-listbox isolate mt-1 min-h-0 overflow-y-auto overscroll-contain px-1 data-mobile:px-2 [scrollbar-width:none]"
        style={{ height: viewportHeight }}
        onScroll={syncWindow}
        onKeyDown={handleKeyDown}
      >
        <div className="relative" style={{ height: totalHeight + END_GAP }}>
          {stuck && (
            <div
              aria-hidden
              data-sticky-windowed-header
              className="sticky top-0 z-10 h-0"
              onMouseDown={keepFocus}
            >
              <MenuHeader item={stuck} subHeader={header && subHeader} />
            </div>
          )}
          <div
            ref={list}
            id={`${domIdPrefix}-listbox`}
            role="listbox"
            tabIndex={0}
            aria-label={props.ariaLabel ?? t('Models')}
            aria-activedescendant={active && `${domIdPrefix}-${active.item.id}`}
            className="absolute inset-0 outline-none focus-visible:**:data-active:ring-1 focus-visible:**:data-active:ring-focus focus-visible:**:data-active:ring-inset"
            onMouseDown={keepFocus}
          >
            {drawn.map(renderRow)}
          </div>
          {drawn.map(renderActions)}
        </div>
      </div>
      {tooltip && (
        <RowTooltip key={active.item.id} rowId={`${domIdPrefix}-${active.item.id}`} text={tooltip} />
      )}
      <span id={`${domIdPrefix}-drag-help`} hidden>
        {t(
          'Press space to pick up a favourite, the arrow keys to move it, space to drop it and Escape to cancel.',
        )}
      </span>
      <span role="status" className="sr-only">
        {drag.announcement}
      </span>
    </>
  )
}

/** A single tooltip for the list, shown for the active row. It therefore also works with the keyboard. */
function RowTooltip({ rowId, text }: { rowId: string; text: string }) {
  // Wrapped in an object with `current`, because `triggerRef` expects a ref. The parent keys this
  // component by row, so a new active row hides the old tooltip and restarts the delay.
  const [trigger, setTrigger] = useState<{ current: HTMLElement | null }>()
  useEffect(() => {
    // Look up the row when the timer fires. The list always draws the active row, even outside the
    // window.
    const timer = setTimeout(() => setTrigger({ current: document.getElementById(rowId) }), TOOLTIP_DELAY_MS)
    return () => clearTimeout(timer)
  }, [rowId])
  if (!trigger?.current) return null
  // The UI library requires a `TooltipTrigger` around each tooltip, even though `triggerRef` determines its
  // position.
  return (
    <TooltipTrigger isOpen>
      <Tooltip
        triggerRef={trigger}
        placement="right"
        offset={10}
        className="tooltip pointer-events-none whitespace-pre-line"
      >
        {text}
      </Tooltip>
    </TooltipTrigger>
  )
}
