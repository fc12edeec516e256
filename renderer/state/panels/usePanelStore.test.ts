/*
 * Runs the panel store against a fake `localStorage` and a switchable layout. The store reads its
 * stored layout while its module loads, so a test puts its texts in place first and then imports a
 * new copy of the module. Actions then go through the real store, and the tests check its state,
 * the stored record and the number of writes.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { createTestWebStorage } from '../testWebStorage.ts'
import type { PanelStoreState } from './usePanelStore.ts'

/**
 * Vitest moves `vi.mock` above the imports, so the object that its factory uses must be hoisted
 * too. The mock reads `is` on each call, so a test can change the layout after the store was
 * created.
 */
const compact = vi.hoisted(() => ({ is: false }))
vi.mock('../../runtime/values/viewport.ts', () => ({ isCompactLayout: () => compact.is }))

let texts: Map<string, string>
let writes: number

beforeEach(() => {
  texts = new Map()
  writes = 0
  compact.is = false
  vi.stubGlobal(
    'localStorage',
    createTestWebStorage(texts, () => {
      writes += 1
    }),
  )
  return () => vi.unstubAllGlobals()
})

/** Simulates a window that has just started. */
async function openPanels(record?: object) {
  // Texts from an earlier call stay in `texts`, so a second call without a record acts like a
  // restart with the same storage.
  if (record) texts.set('quorvane-panel', JSON.stringify(record))
  vi.resetModules()
  const { usePanelStore } = await import('./usePanelStore.ts')
  return {
    panels: () => usePanelStore.getState(),
    has: (state: { [Field in keyof PanelStoreState]?: unknown }) =>
      expect(usePanelStore.getState()).toMatchObject(state),
  }
}
const storedLayout = () => JSON.parse(texts.get('quorvane-panel') ?? 'null')

it('reads layouts that earlier versions stored', async () => {
  texts.set('quorvane-git-panel-context', '{"projectId":"p","originComposerId":"c"}')
  // The stored width of 5000 is above the upper limit and is read as 1400.
  texts.set('quorvane-browser-drawer-width', '5000')
  const first = await openPanels()
  first.has({
    gitReviewContext: { projectId: 'p' },
    browserOverlayDrawerWidth: 1400,
    threadToolRailOffset: 56,
    rightPanelFollowsThread: true,
  })
  expect(first.panels().gitReviewContext).not.toHaveProperty('originComposerId')
  // Reading these older keys must not cause a write by itself.
  expect(writes).toBe(0)

  // This record has its fields inside `state` and no version at the top. Its `false` and the sort
  // mode `name` are replaced, while `grouped` is kept.
  const state = { rightPanelFollowsThread: false, threadSortMode: 'name', threadListLayout: 'grouped' }
  ;(await openPanels({ state })).has({
    rightPanelFollowsThread: true,
    threadSortMode: 'updated',
    threadListLayout: 'grouped',
    gitReviewContext: null,
  })
  // A stored `false` counts only in a record with version 1. Loading the older record writes that
  // version, so a later `false` survives the next start.
  expect(storedLayout()).toMatchObject({ version: 1, rightPanelFollowsThread: true })
  ;(await openPanels({ version: 1, rightPanelFollowsThread: false })).has({ rightPanelFollowsThread: false })
})

it('stores only the layout, and only when it changes', async () => {
  const { panels } = await openPanels()
  panels().setGitReviewContext({ projectId: 'p', originComposerId: 'a' })
  expect(writes).toBe(1)
  // Only `originComposerId` differs, and that field isn't stored, so the count stays at 1. The
  // same goes for opening and closing the usage panel.
  panels().setGitReviewContext({ projectId: 'p', originComposerId: 'b' })
  panels().openUsagePanel()
  panels().setUsagePanelOpen(false)
  expect(writes).toBe(1)
  panels().setThreadSortMode('manual')
  expect(storedLayout()).toMatchObject({ gitReviewContext: { projectId: 'p' }, threadSortMode: 'manual' })
})

// 100 is raised to the minimum of 420, 641.4 is rounded to 641, and `NaN` gives 640 because it
// can't be limited to a range.
it.each([
  [100, 420],
  [641.4, 641],
  [Number.NaN, 640],
])('corrects a drawer width of %d pixels to %d', async (asked, width) => {
  const { panels, has } = await openPanels()
  panels().setBrowserOverlayDrawerWidth(asked)
  has({ browserOverlayDrawerWidth: width })
})

it('docks a tab in only one place, and undocks it when its panel closes', async () => {
  const { panels, has } = await openPanels()
  panels().setFilesPanelContext({ projectId: 'p', projectName: 'P', rootLabel: 'P' })
  panels().setBottomPanelDock('right', 'files')
  panels().setBottomPanelDock('left', 'files')
  // The tab has already moved from the right dock to the left one. Asking for it in the split as
  // well must not take it out of the left dock.
  panels().setRightPanelSplit({ tab: 'files', placement: 'top' })
  has({ bottomPanelDocks: { left: 'files', right: null } })
  panels().openNotesPanel()
  panels().closeAllPanels()
  // Closing all panels keeps the files context and the last selected tab. Only setting the context
  // to `null` below removes the tab from its dock and from the split.
  has({ filesPanelContext: { projectId: 'p' }, notesPanelOpen: false, rightPanelTab: 'notes' })
  panels().setRightPanelSplit({ tab: 'files', placement: 'top' })
  panels().setFilesPanelContext(null)
  has({ bottomPanelDocks: { left: null, right: null }, rightPanelSplit: null })
})

it('can open a closed sub-agent panel again for the same sub-agent', async () => {
  const { panels, has } = await openPanels()
  // Returns a new object each time, so the store has to compare contents. The `toBe` below proves
  // that it keeps the first object.
  const context = () => ({
    threadId: 't',
    parentItemId: 'i',
    projectLocation: { kind: 'posix' as const, path: '/code' },
  })
  panels().setSubAgentPanelContext(context())
  const shown = panels().subAgentPanelContext
  panels().closeAllPanels()
  panels().setSubAgentPanelContext(context())
  has({ subAgentPanelOpen: true })
  expect(panels().subAgentPanelContext).toBe(shown)
})

it('passes a device session only to its own thread, and only once', async () => {
  const { panels, has } = await openPanels()
  panels().openAdoptedDeviceWorkspace('t', 'session')
  has({ rightPanelTab: 'devices', deviceWorkspaceThreadId: 't' })
  // The calls run in order: `other` gets nothing and leaves the session in place, the first `t`
  // takes it, and the second `t` finds it gone.
  expect(['other', 't', 't'].map((id) => panels().consumePendingAdoptedDeviceSession(id))).toEqual([
    null,
    'session',
    null,
  ])
  // A detached device workspace keeps its thread when all panels close.
  panels().setDeviceWorkspaceDetached(true)
  panels().closeAllPanels()
  has({ deviceWorkspaceThreadId: 't' })
})

it('shows settings as pages on a phone', async () => {
  const { panels, has } = await openPanels()
  compact.is = true
  panels().openSettingsSection('models', 'models.default')
  has({ settingsOpen: false, mobileUtilityPage: 'settings', activeSettingsSection: 'models' })
  panels().openProjectSettings('p')
  panels().openMobileUtilityPage('usage')
  has({ projectSettingsId: null, mobileUtilityPage: 'usage' })
  // Both contexts are set in turn and the later page is shown. Closing that page must also clear
  // the pull request context behind it.
  panels().setPrReviewContext({ projectId: 'p', prNumber: 1 })
  panels().setGitHubActionsContext({ runId: '1' })
  has({ mobileUtilityPage: 'githubActions' })
  panels().closeMobileUtilityPage()
  has({ mobileUtilityPage: null, githubActionsContext: null, prReviewContext: null })
})

it('closes the workspace page of a phone when its folder was removed', async () => {
  const { panels, has } = await openPanels()
  compact.is = true
  panels().setGitReviewContext({ projectId: 'p', worktreePath: '/w' })
  panels().openMobileUtilityPage('workspace')
  panels().setGitReviewContext(null)
  has({ mobileUtilityPage: null })
})

it("doesn't notify subscribers when nothing changes", async () => {
  // Does the work of `openPanels` itself, because `subscribe` is needed here. The first two
  // actions run before the subscription, so their changes aren't counted.
  vi.resetModules()
  const { usePanelStore } = await import('./usePanelStore.ts')
  const panels = usePanelStore.getState()
  panels.openSettingsSection('models')
  panels.setPrReviewContext({ projectId: 'p', prNumber: 1 })
  let wakes = 0
  usePanelStore.subscribe(() => wakes++)
  panels.openSettingsSection('models')
  panels.setPrReviewContext({ projectId: 'p', prNumber: 1 })
  panels.closeAllPanels()
  panels.setDeviceWorkspaceThreadId(null)
  // Without a device thread there is nothing to detach, so this must not change the state.
  panels.setDeviceWorkspaceDetached(true)
  panels.clearBottomPanelDocks()
  panels.setBrowserPanelOpen(false)
  expect(wakes).toBe(0)
})
