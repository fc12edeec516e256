import { useEffect, useEffectEvent } from 'react'
import { onHostReached } from '../../runtime/connections/onHostReached.ts'
import { withCacheBuster } from './localMediaUrls.ts'

const TRY_AGAIN_MS = 5000
const LONGEST_PAUSE_MS = 10 * 60_000

/**
 * Retries a failed image while its card is shown. Uses a separate element, so that the card doesn't change
 * its height each time.
 */
export function useReturningImage(src: string, hasFailed: boolean, onBack: () => void): void {
  const showAgain = useEffectEvent(onBack)
  useEffect(() => {
    if (!hasFailed || !src) return undefined
    let pauseMs = TRY_AGAIN_MS
    let timer: ReturnType<typeof setTimeout>
    const probe = new Image()
    probe.referrerPolicy = 'no-referrer'
    const tryAgain = () => {
      clearTimeout(timer)
      probe.src = withCacheBuster(src)
    }
    const wait = () => {
      timer = setTimeout(tryAgain, pauseMs)
      pauseMs = Math.min(2 * pauseMs, LONGEST_PAUSE_MS)
    }
    probe.onload = () => showAgain()
    probe.onerror = wait
    wait()
    const stopListening = onHostReached(tryAgain)
    return () => {
      clearTimeout(timer)
      stopListening()
      probe.onload = probe.onerror = null
    }
  }, [src, hasFailed])
}
