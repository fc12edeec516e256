import { type ComponentType, use } from 'react'
import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import { whenPageIsServed } from './pageServer.ts'

export type DeferredComponent<Props> = ComponentType<Props> & {
  /** Loads the screen in advance. Resolves once it can render without waiting. */
  preload: () => Promise<void>
}

const RETRY_AFTER_MS = 1000

/**
 * Returns a component that loads a heavy screen's code on first use. Until then it suspends, and the nearest
 * `Suspense` shows its fallback. If the host is offline, loading waits for it, and `ScreenLoader` says so.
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
      // Keep the failed promise until the error boundary has received the error. A later render tries again.
      setTimeout(() => (loading = undefined), RETRY_AFTER_MS)
      throw error
    }
  }
  const preload = () => {
    if (!loading) {
      loading = start()
      // A failed preload is ignored. If the screen is rendered, it reports the failure.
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
