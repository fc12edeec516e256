/*
 * Turns pointer and key events on a favourite's handle into one `drag` state, from which the shown
 * rows are derived. Both kinds of input go through `move`, which limits and announces the target,
 * and finish in `end`, which reports a new order only if the position has changed. Until then the
 * order is just a preview, and the caller's items stay as they are.
 */
import { type KeyboardEvent, type PointerEvent, useEffect, useMemo, useRef, useState } from 'react'
import type { ModelPick } from '../../contracts/records/agents/modelPicks.ts'
import { t } from '../../frame/text/t.ts'
import type { ModelItem, ModelMenuItem } from './modelMenuItem.ts'
import { splitModelLabel } from './modelPickRows.ts'

/**
 * Both positions are indexes among the favourites, not among all rows of the menu. `to` applies
 * after the item has been taken out.
 */
type Drag = { item: ModelItem; from: number; to: number }

export type FavoriteDrag = ReturnType<typeof useFavoriteDrag>

/**
 * Reorders favourites with the pointer or the keyboard. All their rows have the same height and are adjacent,
 * so the new position only depends on how far a row was dragged. The list shows the new order during the
 * drag.
 */
export function useFavoriteDrag(
  items: readonly ModelMenuItem[],
  rowHeight: number,
  onReorder: (favorites: ModelPick[]) => void,
) {
  const [drag, setDrag] = useState<Drag>()
  const [announcement, setAnnouncement] = useState('')
  // Aborting this controller removes all three window listeners of a pointer drag at once, also
  // when the component unmounts in the middle of one.
  const pointer = useRef<AbortController>(undefined)
  const favorites = useMemo(() => items.filter(isFavoriteRow), [items])
  useEffect(() => () => pointer.current?.abort(), [])

  const reordered = ({ item, from, to }: Drag) => favorites.toSpliced(from, 1).toSpliced(to, 0, item)
  const placeOf = ({ item, to }: Drag) => ({
    name: splitModelLabel(item.label).name,
    position: to + 1,
    count: favorites.length,
  })

  function move(item: ModelItem, place?: number): Drag {
    const from = favorites.findIndex(({ id }) => id === item.id)
    // Without a place, the item starts where it is. The limits keep it in the list: with four
    // favourites, moving down from index 3 asks for 4 and stays at 3.
    const next = { item, from, to: Math.max(0, Math.min(place ?? from, favorites.length - 1)) }
    // Pointer moves within the same row keep the previous object, so that the memoized rows aren't
    // rebuilt.
    setDrag((previous) => (previous?.to === next.to ? previous : next))
    setAnnouncement(t('{name} is at position {position} of {count}.', placeOf(next)))
    return next
  }

  function end(dropped?: Drag): void {
    pointer.current?.abort()
    setDrag(undefined)
    setAnnouncement(
      dropped
        ? t('{name} was dropped at position {position} of {count}.', placeOf(dropped))
        : t("The order hasn't changed."),
    )
    if (dropped && dropped.to !== dropped.from)
      onReorder(reordered(dropped).flatMap(({ favoriteRef }) => favoriteRef ?? []))
  }

  function handlePointerDown(item: ModelItem, down: PointerEvent<HTMLElement>): void {
    const list = down.currentTarget.closest('.quorvane-model-menu-listbox')
    if (down.button !== 0 || !list || drag) return
    // Capture the pointer, so that the click at the end of the drag doesn't select a row.
    list.setPointerCapture(down.pointerId)
    // The scroll offset is included, so that scrolling the list counts as dragging. With rows of
    // 30 pixels, moving the pointer by 40 while the list scrolls by 20 gives 60 / 30, so two rows.
    const origin = down.clientY + list.scrollTop
    // The listeners below keep the closure of this render, in which `drag` stays undefined. The
    // latest target is therefore held in a local variable.
    let current = move(item)
    const { signal } = (pointer.current = new AbortController())
    const follow = ({ clientY }: { clientY: number }) => {
      current = move(item, current.from + Math.round((clientY + list.scrollTop - origin) / rowHeight))
    }
    window.addEventListener('pointermove', follow, { signal })
    window.addEventListener('pointerup', () => end(current), { signal })
    window.addEventListener('pointercancel', () => end(), { signal })
  }

  function handleKeyDown(item: ModelItem, event: KeyboardEvent): void {
    if (event.key === ' ' || event.key === 'Enter') {
      // The first press picks the row up and the second drops it.
      if (drag) end(drag)
      else move(item)
    } else if (!drag || event.key === 'Tab') return
    else if (event.key === 'Escape') end()
    else if (event.key === 'ArrowDown') move(item, drag.to + 1)
    else if (event.key === 'ArrowUp') move(item, drag.to - 1)
    // While dragging, this is also reached by keys without an action, which keeps them from the
    // handlers of parent elements. Tab has returned earlier, so focus still moves on, and the blur
    // then cancels the drag.
    event.preventDefault()
    event.stopPropagation()
  }

  const shownItems = useMemo(() => {
    if (!drag) return items
    const order = favorites.toSpliced(drag.from, 1).toSpliced(drag.to, 0, drag.item)
    // Only the slots of favourites are refilled, in the new order. Other rows keep their index.
    return items.map((item) => (isFavoriteRow(item) ? (order.shift() ?? item) : item))
  }, [items, favorites, drag])

  return {
    items: shownItems,
    draggedId: drag?.item.id,
    announcement,
    canDrag: (item: ModelMenuItem) => favorites.length > 1 && isFavoriteRow(item),
    handleProps: (item: ModelItem) => ({
      onPointerDown: (event: PointerEvent<HTMLElement>) => handlePointerDown(item, event),
      onKeyDown: (event: KeyboardEvent) => handleKeyDown(item, event),
      onBlur: () => drag && end(),
    }),
  }
}

const isFavoriteRow = (item: ModelMenuItem): item is ModelItem =>
  item.type === 'model' && item.favoriteRef !== undefined
