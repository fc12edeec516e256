/*
 * Checks how the sidebar combines the user's choice, automatic collapsing and the fading overlay.
 * The store reads its record while its module loads, so each test prepares `texts` first and then
 * calls `openSidebar` for a new copy. Timers and frames are replaced where a test has to look
 * between two steps of the fade.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { createTestWebStorage } from '../testWebStorage.ts'

let texts: Map<string, string>
const KEY = 'quorvane-sidebar-overlay'

beforeEach(() => {
  texts = new Map()
  vi.stubGlobal('localStorage', createTestWebStorage(texts))
  return () => vi.unstubAllGlobals()
})

/**
 * The presence of `quorvaneHost` decides whether the store takes the window for a desktop one, so
 * it is set before the import.
 */
async function openSidebar({ isDesktop = true } = {}) {
  vi.stubGlobal('quorvaneHost', isDesktop ? {} : undefined)
  vi.resetModules()
  return import('./useSidebarOverlayStore.ts')
}

it.each([
  ['stays collapsed on the desktop', true, true],
  ['is expanded in a browser', false, false],
])('a collapsed sidebar %s after an update from an earlier version', async (_name, isDesktop, expected) => {
  // A record of version 1 is rewritten as version 2 on loading, with the value that was actually
  // applied.
  texts.set(KEY, '{"isCollapsed":true,"version":1}')
  const { useSidebarOverlayStore } = await openSidebar({ isDesktop })
  expect(useSidebarOverlayStore.getState().isCollapsed).toBe(expected)
  expect(JSON.parse(texts.get(KEY)!)).toEqual({ version: 2, isCollapsed: expected })
})

it("collapses the sidebar in a narrow window without storing that as the user's choice", async () => {
  texts.set('quorvane-sidebar-collapsed', 'false')
  const { useSidebarOverlayStore } = await openSidebar()
  const sidebar = () => useSidebarOverlayStore.getState()
  sidebar().setAutoCollapsed(true)
  // The older flag is read without being copied to `KEY`, so the key stays absent until the user
  // makes a choice.
  expect([sidebar().isCollapsed, texts.has(KEY)]).toEqual([true, false])
  sidebar().setAutoCollapsed(false)
  expect(sidebar().isCollapsed).toBe(false)
  sidebar().setCollapsed(true)
  expect(JSON.parse(texts.get(KEY)!)).toMatchObject({ isCollapsed: true })
  // The user's own collapse has cleared `isAutoCollapsed`, so more room doesn't expand the
  // sidebar.
  sidebar().setAutoCollapsed(false)
  expect(sidebar().isCollapsed).toBe(true)
})

it.each([true, false])(
  'restores the sidebar (collapsed: %s) when a narrow window becomes wide again',
  async (before) => {
    const { useSidebarOverlayStore } = await openSidebar()
    const sidebar = () => useSidebarOverlayStore.getState()
    const resize = (isNarrow: boolean) => {
      sidebar().setAutoCollapsed(isNarrow)
      sidebar().setNarrow(isNarrow)
    }
    sidebar().setCollapsed(before)
    for (const shownLast of [true, false]) {
      resize(true)
      // In a narrow window this sets `isAutoCollapsed` and leaves `userCollapsed` alone. With
      // `before` as `true`, widening therefore collapses the sidebar again although it was last
      // shown.
      sidebar().setCollapsed(false)
      if (!shownLast) sidebar().setCollapsed(true)
      resize(false)
      expect(sidebar().isCollapsed).toBe(before)
    }
  },
)

it('fades the overlay out before the sidebar collapses', async () => {
  vi.useFakeTimers()
  const frames: (() => void)[] = []
  // Collects the frames instead of running them, so that `skipTransition` can be seen while it is
  // still `true`.
  vi.stubGlobal('requestAnimationFrame', (frame: () => void) => frames.push(frame))
  const { toggleSidebar, isSidebarOverlayShown, useSidebarOverlayStore } = await openSidebar()
  const sidebar = () => useSidebarOverlayStore.getState()
  sidebar().setNarrow(true)
  toggleSidebar()
  expect(sidebar()).toMatchObject({ isCollapsed: false, closingOverlay: true })
  vi.advanceTimersByTime(200)
  expect(sidebar()).toMatchObject({ isCollapsed: true, closingOverlay: false, skipTransition: true })
  frames.forEach((frame) => frame())
  expect([sidebar().skipTransition, isSidebarOverlayShown(sidebar())]).toEqual([false, false])
  vi.useRealTimers()
})

it('keeps the sidebar if the window becomes wide while the overlay fades out', async () => {
  vi.useFakeTimers()
  vi.stubGlobal('requestAnimationFrame', () => 0)
  const { collapseSidebar, useSidebarOverlayStore } = await openSidebar()
  const sidebar = () => useSidebarOverlayStore.getState()
  sidebar().setAutoCollapsed(true)
  sidebar().setNarrow(true)
  sidebar().setCollapsed(false)
  collapseSidebar()
  vi.advanceTimersByTime(100)
  // Comes 100 ms into the fade and must not start a second timer. The 300 ms below would reach the
  // end of such a timer too.
  collapseSidebar()
  sidebar().setAutoCollapsed(false)
  // The running timer checks the state again when it fires. As the window is no longer narrow, it
  // ends the fade without collapsing the sidebar.
  sidebar().setNarrow(false)
  vi.advanceTimersByTime(300)
  expect(sidebar()).toMatchObject({ isCollapsed: false, userCollapsed: false, closingOverlay: false })
  vi.useRealTimers()
})
