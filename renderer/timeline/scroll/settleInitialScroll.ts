import type { ChatScroll } from './ChatScroll.ts'
import { FrameChain } from './FrameChain.ts'

/**
 * Pins a conversation that has just opened, frame after frame, until two frames agree or the user takes over. With a
 * delay it waits so long after the last change of layout instead. Returns the end of that.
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
