import { useEffectEvent, useLayoutEffect } from 'react'
import { create } from 'zustand'
import type { MobileUtilityPage } from '../../state/panels/panelState.ts'

type InnerPage = { page: MobileUtilityPage; level: number; goUp: () => void }

/** What a phone's page shows of its own lists and pages, if it has led into them. */
export const useInnerPageStore = create<{ inner: InnerPage | null }>()(() => ({ inner: null }))

/** For a page with a way of its own: the way back goes up its levels before it leaves the page, which is level 0. */
export function useInnerPage(page: MobileUtilityPage, level: number, goUp: () => void): void {
  const goUpNow = useEffectEvent(goUp)
  useLayoutEffect(() => {
    if (level === 0) return
    useInnerPageStore.setState({ inner: { page, level, goUp: () => goUpNow() } })
    return () => useInnerPageStore.setState({ inner: null })
  }, [page, level])
}
