import { useEffect, useEffectEvent } from 'react'
import { onHostReached } from '../../runtime/connections/onHostReached.ts'

/** For what says that it couldn't be read: nobody should have to press a button because the train was in a tunnel. */
export function useRetryOnceReached(hasFailed: boolean, retry: (() => void) | undefined): void {
  const tryAgain = useEffectEvent(() => retry?.())
  useEffect(() => (hasFailed ? onHostReached(() => tryAgain()) : undefined), [hasFailed])
}
