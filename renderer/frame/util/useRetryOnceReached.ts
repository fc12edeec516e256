import { useEffect, useEffectEvent } from 'react'
import { onHostReached } from '../../runtime/connections/onHostReached.ts'

/**
 * Retries a failed read once the host can be reached again, so that nobody has to press a button after a
 * tunnel.
 */
export function useRetryOnceReached(hasFailed: boolean, retry: (() => void) | undefined): void {
  const tryAgain = useEffectEvent(() => retry?.())
  useEffect(() => (hasFailed ? onHostReached(() => tryAgain()) : undefined), [hasFailed])
}
