import type { ChatScroll } from './ChatScroll.ts'
import { FrameChain } from './FrameChain.ts'

/**
 * Keeps a conversation that was just opened at its end until its layout is stable, or the user scrolls away.
 * The layout is stable if it is the same in two frames, and has not changed for `revealDelayMs`. Returns a
 * function that stops this.
 */
export function settleInitialScroll(scroll: ChatScroll, revealDelayMs: number, onSettled: () => void) {
  const frames = new FrameChain()
  let lastStamp: string | undefined

  function check(): void {
    const stamp = scroll.layoutStamp
    if (stamp !== undefined) {
      if (!scroll.isFollowing) return onSettled()
      const isQuiet = revealDelayMs === 0 || performance.now() >= scroll.fullLayoutChangeEnd + revealDelayMs
      if (stamp === lastStamp && isQuiet) return onSettled()
      scroll.pin()
      lastStamp = scroll.layoutStamp
    }
    frames.start(check)
  }

  frames.start(check)
  return () => frames.cancel()
}
