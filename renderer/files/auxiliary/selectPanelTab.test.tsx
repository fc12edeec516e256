import { expect, it } from 'vitest'
import { renderHook } from 'vitest-browser-react'
import { useAppStore } from '../../state/app/store.ts'
import { testProject, testThread } from '../../state/app/testStore.ts'
import { showGitReviewPanelFor } from '../../state/panels/followFocusedThread.ts'
import { usePanelStore } from '../../state/panels/usePanelStore.ts'
import { selectPanelTab } from './selectPanelTab.ts'
import { useAuxiliaryPanelState } from './useAuxiliaryPanelState.ts'

it('opens the review of the open thread, unless the panel was told to stay: it was that of an archived worktree', async () => {
  useAppStore.setState({
    projects: [testProject('shop'), testProject('tides')],
    threads: [testThread('open', { projectId: 'tides' })],
    view: { kind: 'thread', panes: ['open'] },
    focusedPaneId: 'open',
  })
  const { result, act } = await renderHook(() => useAuxiliaryPanelState(false))
  const panels = usePanelStore.getState()
  const archived = { projectId: 'shop', worktreePath: '/trees/archived' }

  async function reopenReview() {
    await act(() => showGitReviewPanelFor(archived))
    await act(() => panels.setGitReviewContext(null))
    await act(() => selectPanelTab('git', result.current))
    return usePanelStore.getState().gitReviewContext
  }
  expect(await reopenReview()).toEqual({ projectId: 'tides' })
  panels.toggleRightPanelFollowsThread()
  expect(await reopenReview()).toEqual(archived)
})
