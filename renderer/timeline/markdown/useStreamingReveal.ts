import { useEffect, useLayoutEffect, useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import { drawInNextFrame } from '../../frame/util/frameOrder.ts'
import { useMediaQuery } from '../../frame/util/useMediaQuery.ts'
import { surrogateSafeIndex } from '../../state/conversation/items/streams.ts'
import { TextReveal } from './text/TextReveal.ts'

/**
 * Makes a growing text appear at an even pace, by returning only the part to show now. A text that was
 * replaced or has ended is returned as a whole.
 */
export function useStreamingReveal(
  text: string,
  isStreaming: boolean,
  minIntervalMs = 0,
  initialText = text,
): string {
  const isAnimated = !useMediaQuery('(prefers-reduced-motion: reduce)') && isStreaming
  const [shown, setShown] = useState(initialText)
  const run = useRef({
    text: initialText,
    reveal: new TextReveal(initialText.length),
    minIntervalMs,
    isAnimated,
    cancelFrame: undefined as (() => void) | undefined,
  })

  useLayoutEffect(() => {
    const state = run.current
    const continues = isAnimated && text.startsWith(state.text)
    const isUpToDate = continues && state.isAnimated
    Object.assign(state, { text, minIntervalMs, isAnimated })
    if (!continues) state.reveal = new TextReveal(text.length)
    // `shown` isn't used without the animation, and updating it would render each word twice.
    if (!isAnimated) return
    function show(): void {
      setShown(state.text.slice(0, surrogateSafeIndex(state.text, state.reveal.shownLength)))
    }
    function advance(now: number): void {
      const goesOn = state.reveal.step(now, state.minIntervalMs)
      state.cancelFrame = goesOn ? drawInNextFrame(onFrame) : undefined
      show()
    }
    function onFrame(now: number): void {
      // Render within this frame. By itself, React would do so only after it.
      flushSync(() => advance(now))
    }
    if (!isUpToDate) show()
    state.reveal.grow(text.length, performance.now())
    if (state.reveal.shownLength < text.length && !state.cancelFrame)
      advance(Number(document.timeline.currentTime))
  }, [text, isAnimated, minIntervalMs])

  useEffect(() => {
    const state = run.current
    return () => {
      state.cancelFrame?.()
      state.cancelFrame = undefined
    }
  }, [])

  return isAnimated ? shown : text
}
