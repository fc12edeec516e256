import { useEffect, useEffectEvent } from 'react'
import { onHostReached } from '../../runtime/connections/onHostReached.ts'

/** Retries a failed read once the host can be reached again, so that the user doesn't have to. */
export function useRetryOnceReached(hasFailed: boolean, retry: (() => void) | undefined): void {
  const tryAgain = useEffectEvent(() => retry?.())
  useEffect(() => (hasFailed ? onHostReached(() => tryAgain()) : undefined), [hasFailed])
}
