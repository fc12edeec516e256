import { useEffectEvent, useLayoutEffect } from 'react'
import { create } from 'zustand'
import type { MobileUtilityPage } from '../../state/panels/panelState.ts'

type InnerPage = { page: MobileUtilityPage; level: number; goUp: () => void }

/**
 * How deep the user is inside a phone's page that has several levels, such as a list with details. Null at
 * the page's top level.
 */
export const useInnerPageStore = create<{ inner: InnerPage | null }>()(() => ({ inner: null }))

/**
 * Makes a phone's back gesture go up one level at a time in a page that has several, before it leaves the
 * page.
 */
export function useInnerPage(page: MobileUtilityPage, level: number, goUp: () => void): void {
  const goUpNow = useEffectEvent(goUp)
  useLayoutEffect(() => {
    if (level === 0) return
    useInnerPageStore.setState({ inner: { page, level, goUp: () => goUpNow() } })
    return () => useInnerPageStore.setState({ inner: null })
  }, [page, level])
}
