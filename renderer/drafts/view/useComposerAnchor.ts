import { useLayoutEffect, useRef } from 'react'
import { clamp } from '../../frame/util/clamp.ts'

const MIN_SPACER_PX = 8

/**
 * Centers the composer with a spacer above it, then keeps the prompt at that height. Notices that appear
 * later extend upwards, and more lines of text extend downwards.
 */
export function useComposerAnchor(isEnabled: boolean) {
  const containerRef = useRef<HTMLDivElement>(null)
  const blockRef = useRef<HTMLDivElement>(null)
  const spacerRef = useRef<HTMLDivElement>(null)
  useLayoutEffect(() => {
    const [container, block, spacer] = [containerRef.current, blockRef.current, spacerRef.current]
    if (!isEnabled || !container || !block || !spacer) return
    let frozenRatio: number | undefined
    const measure = () => {
      const height = container.clientHeight
      if (height <= 0) return
      const box = block.getBoundingClientRect()
      const anchorTop = (block.querySelector('[data-composer-input-anchor]') ?? block).getBoundingClientRect()
        .top
      const current = anchorTop - container.getBoundingClientRect().top + container.scrollTop
      const space = spacer.offsetHeight
      const centred = (height - box.height) / 2 + anchorTop - box.top
      const ratio = clamp(centred / height, { min: 0, max: 1 })
      if (space + centred - current > MIN_SPACER_PX) frozenRatio ??= ratio
      const { paddingTop, paddingBottom } = getComputedStyle(container)
      const room = height - parseFloat(paddingTop) - parseFloat(paddingBottom) - box.height
      const wanted = space + Math.round((frozenRatio ?? ratio) * height) - current
      const next = Math.round(clamp(wanted, { min: MIN_SPACER_PX, max: Math.max(MIN_SPACER_PX, room) }))
      if (Math.abs(next - space) >= 1) spacer.style.height = `${next}px`
      // Above a tablet's keyboard, there may not be enough space for the whole composer. If the user is
      // writing, scroll to the end, so that the Send button is visible.
      const isWriting = document.activeElement?.closest('[contenteditable=true]')
      if (isWriting && block.contains(isWriting)) container.scrollTop = container.scrollHeight
    }
    measure()
    const observer = new ResizeObserver(measure)
    observer.observe(container)
    observer.observe(block)
    return () => {
      observer.disconnect()
      spacer.style.height = ''
    }
  }, [isEnabled])
  return { containerRef, blockRef, spacerRef }
}
