import { type ComponentType, use } from 'react'
import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import { whenPageIsServed } from './pageServer.ts'

export type DeferredComponent<Props> = ComponentType<Props> & {
  /** Loads the screen ahead of time. Resolves once it can render without waiting. */
  preload: () => Promise<void>
}

const RETRY_AFTER_MS = 1000

/**
 * Stands in for a heavy screen whose code is loaded on first use. Until then it suspends: the nearest loading
 * boundary shows its fallback, also for as long as the host is away, which `ScreenLoader` tells.
 */
export function createDeferredComponent<Props extends object>(
  load: () => Promise<ComponentType<Props>>,
): DeferredComponent<Props> {
  let Loaded: ComponentType<Props> | undefined
  let loading: Promise<void> | undefined

  const start = async () => {
    try {
      Loaded = await load().catch(() => whenPageIsServed().then(load))
    } catch (error) {
      // The failure must stay long enough to reach the error boundary; a later render tries again.
      setTimeout(() => (loading = undefined), RETRY_AFTER_MS)
      throw error
    }
  }
  const preload = () => {
    if (!loading) {
      loading = start()
      // Loading ahead may fail unheard; a screen that is rendered reports it.
      ignoreFailure(loading)
    }
    return loading
  }

  function Deferred(props: Props) {
    if (!Loaded) use(preload())
    const Screen = Loaded
    return Screen && <Screen {...props} />
  }
  return Object.assign(Deferred, { preload })
}
