import { useCallback, useSyncExternalStore } from 'react'

export function useMediaQuery(query: string): boolean {
  const subscribe = useCallback(
    (listener: () => void) => {
      const media = mediaFor(query)
      media.addEventListener('change', listener)
      return () => media.removeEventListener('change', listener)
    },
    [query],
  )
  return useSyncExternalStore(subscribe, () => mediaFor(query).matches)
}

const shared = new Map<string, { media: MediaQueryList; madeBy: typeof window.matchMedia }>()

/**
 * Shares one object per query, because creating it is slow, and each message of a conversation reads the
 * query on every render. Creates a new one if a test has replaced `matchMedia`.
 */
function mediaFor(query: string): MediaQueryList {
  const known = shared.get(query)
  if (known?.madeBy === window.matchMedia) return known.media
  const media = window.matchMedia(query)
  shared.set(query, { media, madeBy: window.matchMedia })
  return media
}
