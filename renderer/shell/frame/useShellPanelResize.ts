import { type KeyboardEvent, type PointerEvent, type RefObject } from 'react'
import { create } from 'zustand'
import { readStoredNumber, writeStoredNumber } from '../../contracts/settings/storedValues.ts'
import { type Bounds, clamp } from '../../frame/util/clamp.ts'
import { arrowKeyStep, useResizeDrag } from '../chrome/useResizeDrag.ts'
import {
  MIN_MAIN_HEIGHT,
  MIN_MAIN_WIDTH,
  type ResizeKind,
  resolvePanelResizeBounds,
  type ShellSizes,
  SIZE_RULES,
} from './shellSizes.ts'

const KEY_STEP = 24

/**
 * The sizes of the sidebar and the panels. The whole window shares them, because a page that covers the
 * workspace has a separate sidebar and panels, which must have the same sizes.
 */
export const useShellSizes = create<ShellSizes>()(() => ({
  sidebar: readSize('sidebar'),
  panel: readSize('panel'),
  'panel-bottom': readSize('panel-bottom'),
  'git-panel': readSize('git-panel'),
}))

/**
 * Returns the size of a sidebar or panel, and the props of its resize handle. A drag sets the size on the
 * elements directly, and renders only at its end. `overlayRange` is given while the panel floats.
 */
export function useShellPanelResize(
  kind: ResizeKind,
  elements: readonly RefObject<HTMLElement | null>[],
  {
    mainRef,
    overlayRange,
  }: { mainRef?: RefObject<HTMLElement | null>; overlayRange?: Bounds | undefined } = {},
) {
  const rule = SIZE_RULES[kind]
  const size = Math.min(
    useShellSizes((sizes) => sizes[kind]),
    overlayRange?.max ?? Infinity,
  )
  const startDrag = useResizeDrag()

  function commit(value: number) {
    useShellSizes.setState({ [kind]: value })
    writeStoredNumber(rule.key, value)
  }

  function onPointerDown(event: PointerEvent) {
    const mainWidth = rule.axis === 'x' ? mainRef?.current?.offsetWidth : undefined
    const widthCap = mainWidth ? mainWidth + size - MIN_MAIN_WIDTH : undefined
    const cap = rule.axis === 'y' ? window.innerHeight - MIN_MAIN_HEIGHT : widthCap
    const bounds = resolvePanelResizeBounds(rule, overlayRange, cap)
    const shown = rule.axis === 'y' ? Math.min(size, bounds.max) : size
    let dragged = shown
    startDrag(event, {
      axis: rule.axis,
      onMove(distance) {
        dragged = clamp(shown + rule.grows * distance, bounds)
        for (const { current } of elements) {
          current?.style.setProperty(rule.axis === 'x' ? 'width' : 'height', `${dragged}px`)
        }
      },
      onEnd: () => commit(dragged),
    })
  }

  function onKeyDown(event: KeyboardEvent) {
    const step = arrowKeyStep(event.key, rule.axis)
    if (step === 0) return
    event.preventDefault()
    commit(clamp(size + rule.grows * step * KEY_STEP, resolvePanelResizeBounds(rule, overlayRange)))
  }

  const handleProps = {
    role: 'separator',
    tabIndex: 0,
    'aria-orientation': rule.axis === 'x' ? 'vertical' : 'horizontal',
    'aria-valuenow': Math.round(size),
    'aria-valuemin': rule.min,
    'aria-valuemax': rule.max,
    onPointerDown,
    onKeyDown,
  } as const
  return { size, handleProps }
}

function readSize(kind: ResizeKind): number {
  return readStoredNumber(SIZE_RULES[kind].key, SIZE_RULES[kind].initial)
}
