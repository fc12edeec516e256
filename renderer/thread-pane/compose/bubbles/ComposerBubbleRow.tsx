import { type ReactNode, type RefCallback, useCallback, useLayoutEffect, useRef, useState } from 'react'
import { useComposerBubbleSlotStore } from '../../../timeline/list/useComposerBubbleSlotStore.ts'

/** Width of the timeline's scroll button, with a gap on each side. */
const CONTROL_WIDTH = 44

export function useBubbleSlotRef(slot: 'control' | 'status', threadId: string): RefCallback<HTMLElement> {
  return useCallback(
    (element) => useComposerBubbleSlotStore.getState().setSlot(threadId, slot, element),
    [slot, threadId],
  )
}

/**
 * The row above the composer, with a status such as "Connecting" on the left and bubbles on the right. The
 * scroll button is between them, or above the row if there is no room.
 *
 * The row covers the end of the conversation or terminal, which always keeps at least the row's height.
 * Otherwise, the row would cover the pane's header if the composer is tall.
 */
export function ComposerBubbleRow({ threadId, children }: { threadId: string; children: ReactNode }) {
  const outer = useRef<HTMLDivElement>(null)
  const row = useRef<HTMLDivElement>(null)
  const [isDisplaced, setIsDisplaced] = useState(false)
  useLayoutEffect(() => {
    const [outerElement, rowElement] = [outer.current, row.current]
    if (!outerElement || !rowElement) return
    const { setRowHeight } = useComposerBubbleSlotStore.getState()
    const sizes = new ResizeObserver(() => {
      setIsDisplaced(isMiddleTaken(rowElement))
      setRowHeight(threadId, outerElement.offsetHeight)
    })
    const observeAll = () => {
      sizes.disconnect()
      for (const element of [outerElement, ...rowElement.children]) sizes.observe(element)
    }
    const members = new MutationObserver(observeAll)
    members.observe(rowElement, { childList: true })
    observeAll()
    return () => {
      sizes.disconnect()
      members.disconnect()
      setRowHeight(threadId, 0)
    }
  }, [threadId])

  return (
    <div
      ref={outer}
      className="pointer-events-none absolute inset-x-0 bottom-full z-10 flex flex-col gap-1.5 pb-1.5"
    >
      <div
        ref={useBubbleSlotRef('control', threadId)}
        data-composer-bubble-slot="control"
        data-displaced={isDisplaced || undefined}
        className={`flex justify-center *:pointer-events-auto empty:hidden ${isDisplaced ? '' : 'absolute inset-x-0 bottom-1.5'}`}
      />
      <div
        ref={row}
        className="flex min-h-7 flex-wrap items-center justify-end gap-1.5 px-3 *:pointer-events-auto"
      >
        <div
          ref={useBubbleSlotRef('status', threadId)}
          data-composer-bubble-slot="status"
          className="mr-auto flex min-w-0 empty:hidden"
        />
        {children}
      </div>
    </div>
  )
}

function isMiddleTaken(row: HTMLElement): boolean {
  const { left, width } = row.getBoundingClientRect()
  const middle = left + width / 2
  return [...row.children].some((child) => {
    const box = child.getBoundingClientRect()
    return box.width > 0 && box.left < middle + CONTROL_WIDTH / 2 && box.right > middle - CONTROL_WIDTH / 2
  })
}
