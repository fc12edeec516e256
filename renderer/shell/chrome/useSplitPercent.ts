import {
  type KeyboardEvent,
  type PointerEvent,
  type RefObject,
  useLayoutEffect,
  useRef,
  useState,
} from 'react'
import { readStoredNumber, writeStoredNumber } from '../../contracts/settings/storedValues.ts'
import { clamp } from '../../frame/util/clamp.ts'
import { arrowKeyStep, useResizeDrag } from './useResizeDrag.ts'

type Options = {
  storageKey: string
  /** Stores a ratio from 0 to 1 instead of a percentage. */
  storesRatio?: boolean
  orientation: 'row' | 'column'
  containerRef: RefObject<HTMLElement | null>
  /** The pane whose size the percentage sets, as its flex basis. */
  paneRef: RefObject<HTMLElement | null>
  /** Whether the pane of `paneRef` comes after the divider. */
  invert?: boolean
  defaultPercent?: number
  minPercent?: number
  /** The minimum width or height of both panes, if the container has room for them. */
  minPx?: number
}

export type SplitPercent = ReturnType<typeof useSplitPercent>

const KEY_STEP = 2

/**
 * The position of the divider between two panes, stored in this browser. Dragging the divider only renders
 * once, at its end.
 */
export function useSplitPercent({
  storageKey,
  storesRatio = false,
  orientation,
  containerRef,
  paneRef,
  invert = false,
  defaultPercent = 50,
  minPercent = 15,
  minPx = 0,
}: Options) {
  const axis = orientation === 'row' ? 'x' : 'y'
  const direction = invert ? -1 : 1
  const unit = storesRatio ? 100 : 1
  const stored = { min: minPercent, max: 100 - minPercent }
  const [percent, setPercent] = useState(() =>
    clamp(readStoredNumber(storageKey, defaultPercent / unit) * unit, stored),
  )
  const dragged = useRef<number | null>(null)
  const startDrag = useResizeDrag()

  const apply = (value: number) => paneRef.current?.style.setProperty('flex-basis', `${value}%`)
  useLayoutEffect(() => apply(dragged.current ?? percent))

  const sizeOfAll = () => containerRef.current?.[axis === 'x' ? 'offsetWidth' : 'offsetHeight'] ?? 0
  function boundsIn(size: number) {
    const min = size > 0 ? Math.min(50, Math.max(minPercent, (minPx * 100) / size)) : minPercent
    return { min, max: 100 - min }
  }

  function commit(value: number) {
    setPercent(value)
    writeStoredNumber(storageKey, value / unit)
  }

  function handleResizeStart(event: PointerEvent) {
    startDrag(event, {
      axis,
      onMove(distance) {
        const size = sizeOfAll()
        if (size <= 0) return
        dragged.current = clamp(percent + (direction * distance * 100) / size, boundsIn(size))
        apply(dragged.current)
      },
      onEnd() {
        commit(dragged.current ?? percent)
        dragged.current = null
      },
    })
  }

  function handleResizeKeyDown(event: KeyboardEvent) {
    const bounds = boundsIn(sizeOfAll())
    const step = arrowKeyStep(event.key, axis) * direction * KEY_STEP
    const wanted = step === 0 ? { Home: bounds.min, End: bounds.max }[event.key] : percent + step
    if (wanted === undefined) return
    event.preventDefault()
    commit(clamp(wanted, bounds))
  }

  return { percent, commit, minPercent, maxPercent: stored.max, handleResizeStart, handleResizeKeyDown }
}
