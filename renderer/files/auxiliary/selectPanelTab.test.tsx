/*
 * Runs selectPanelTab against the real stores and checks which folder a closed tab opens with.
 * Each test renders useAuxiliaryPanelState and passes its latest result to selectPanelTab, as the
 * panel state decides whether the current folder is kept. The focused thread is in "tides", so a
 * result of "shop" must come from somewhere else.
 */
import { beforeEach, expect, it } from 'vitest'
import { renderHook } from 'vitest-browser-react'
import { useAppStore } from '../../state/app/store.ts'
import { testProject, testThread } from '../../state/app/testStore.ts'
import { showGitReviewPanelFor } from '../../state/panels/followFocusedThread.ts'
import { usePanelStore } from '../../state/panels/usePanelStore.ts'
import { useShellTabStore } from '../../terminal/shell/useShellTabStore.ts'
import { openFilesPanel } from '../../threads/actions/panels/openFilesPanel.ts'
import { selectPanelTab } from './selectPanelTab.ts'
import { useAuxiliaryPanelState } from './useAuxiliaryPanelState.ts'

beforeEach(() => {
  useAppStore.setState({
    projects: [testProject('shop'), testProject('tides')],
    threads: [testThread('open', { projectId: 'tides' })],
    view: { kind: 'thread', panes: ['open'] },
    focusedPaneId: 'open',
  })
  usePanelStore.setState({ rightPanelFollowsThread: true, gitReviewContext: null, filesPanelContext: null })
})

it("opens git and the terminal in the open thread's folder if the panel follows threads", async () => {
  const { result, act } = await renderHook(() => useAuxiliaryPanelState(true))
  const panels = usePanelStore.getState()
  const archived = { projectId: 'shop', worktreePath: '/trees/archived' }

  async function open(tab: 'git' | 'terminal') {
    // Showing and then clearing the review closes the git tab but leaves its folder in the hook's
    // memory. This is the stale folder that following has to override.
    await act(() => showGitReviewPanelFor(archived))
    await act(() => panels.setGitReviewContext(null))
    await act(() => selectPanelTab(tab, result.current))
  }
  const reviewed = () => usePanelStore.getState().gitReviewContext

  await open('terminal')
  const { tabs, closePanel } = useShellTabStore.getState()
  expect(tabs.at(-1)).toMatchObject({ projectId: 'tides' })
  // A terminal left open could count as a folder already shown, and the git step would then not
  // test following.
  await act(closePanel)
  await open('git')
  expect(reviewed()).toEqual({ projectId: 'tides' })
  useAppStore.setState({ view: { kind: 'draft', projectId: 'shop' } })
  await open('git')
  expect(reviewed()).toEqual({ projectId: 'shop' })
  // Without following, the focused draft is ignored and the remembered folder wins, including its
  // worktree path.
  panels.toggleRightPanelFollowsThread()
  await open('git')
  expect(reviewed()).toEqual(archived)
})

it('opens the git review of the project whose files are shown', async () => {
  // The files tab is open before the hook renders, so git must keep "shop" although following is
  // on.
  openFilesPanel('shop')
  const { result, act } = await renderHook(() => useAuxiliaryPanelState(false))
  await act(() => selectPanelTab('git', result.current))
  expect(usePanelStore.getState().gitReviewContext).toEqual({ projectId: 'shop' })
})
