import { useShallow } from 'zustand/shallow'
import { beforeEach, expect, it } from 'vitest'
import { renderHook } from 'vitest-browser-react'
import { HOME_PROJECT_ID } from '../../contracts/records/projects/project.ts'
import { useSharedSettingsStore } from '../../contracts/settings/sharedSettingsStore.ts'
import type { RuntimeItem } from '../conversation/items/types.ts'
import { useAppStore } from '../app/store.ts'
import { testProject, testThread } from '../app/testStore.ts'
import { useThreadDockSummary, useVisibleThreadGoal, useVisibleThreadPlan } from '../docks/threadDocks.ts'
import { useThreadFileOutputGroups } from '../docks/threadFileOutputs.ts'
import { useVisibleBackgroundTasks } from '../docks/useBackgroundTasksDockStore.ts'
import { useFollowFocusedThread } from '../../files/auxiliary/useFollowFocusedThread.ts'
import { testStatus } from '../../git/testStatus.ts'
import { worktreeKey } from '../git/prKeys.ts'
import { useGitStatusStore } from '../git/useGitStatusStore.ts'
import { useFileEditorStore } from '../files/useFileEditorStore.ts'
import { useRunningRunActionIds } from '../selectors/panels.ts'
import { useThreadPanes } from '../selectors/panes.ts'
import { useLiveThreadIds, useThreadWorkingInBackground } from '../selectors/subAgents.ts'
import { selectProjectThreads, usePendingThreadLaunch } from '../selectors/threads.ts'
import { useHiddenWorkspaceProjectIds } from '../selectors/workspaces.ts'
import {
  syncRightPanelToFocusedThread,
  useReviewThreadLock,
  useRightPanelThreadLock,
} from './followFocusedThread.ts'
import { usePanelVisibility, useTerminalPanelVisible } from './panelVisibility.ts'
import { usePanelStore } from './usePanelStore.ts'
import { type ShellTabs, useShellTabStore } from '../../terminal/shell/useShellTabStore.ts'

const initialPanels = usePanelStore.getState()
const scopes: unknown[] = []
const terminal = useShellTabStore
const tab = { title: '', createdAt: '' }
const initialTerminal: ShellTabs = {
  ...terminal.getInitialState(),
  tabs: [
    { ...tab, id: '1', projectId: 'p1' },
    { ...tab, id: '2', projectId: 'p2', worktreePath: '/trees/b' },
  ],
  setPanelScope: (...scope) => void scopes.push(scope),
}

beforeEach(() => {
  scopes.length = 0
  terminal.setState(initialTerminal)
  usePanelStore.setState(initialPanels)
  useGitStatusStore.setState({ worktreeStatuses: {} })
  useSharedSettingsStore.setState({ terminalPosition: 'bottom' })
  useAppStore.setState({
    projects: [testProject('p1'), testProject('p2')],
    threads: [
      testThread('a'),
      testThread('b', { projectId: 'p2', worktreePath: '/trees/b', worktreeBranch: 'fix' }),
    ],
    view: { kind: 'thread', panes: ['a', 'b'] },
    focusedPaneId: 'a',
    runtimeItemIdsByThread: {},
    runtimeItemsByIdByThread: {},
  })
})

it('shows only the panel areas that have content', async () => {
  const { result, act } = await renderHook(() => usePanelVisibility())
  const areas = () => {
    const { rightPanelOpen, gitPanelOpen, sidePanelOpen } = result.current
    return [rightPanelOpen && 'right', gitPanelOpen && 'git', sidePanelOpen && 'side']
      .filter(Boolean)
      .join(' ')
  }
  const panels = usePanelStore.getState()
  expect(areas()).toBe('')

  await act(() => {
    panels.setGitReviewContext({ projectId: 'p1' })
    panels.setGitReviewAsPanel(true)
  })
  expect(areas()).toBe('git side')
  await act(() => panels.setBottomPanelDock('left', 'git'))
  expect(areas()).toBe('right')
  await act(() => panels.setGitReviewContext(null))
  expect(areas()).toBe('')

  const item = { id: 'i', type: 'tool_call', state: 'started', payload: {}, streams: {} } as RuntimeItem
  await act(() => panels.setSubAgentPanelContext({ threadId: 'a', parentItemId: 'i', projectLocation: null }))
  expect(areas()).toBe('')
  await act(() => useAppStore.setState({ runtimeItemsByIdByThread: { a: { i: item } } }))
  expect(areas()).toBe('git side')
  await act(() => useAppStore.getState().setFocusedPane('b'))
  expect(areas()).toBe('')

  await act(() => panels.openThreadDocksPanel())
  expect(areas()).toBe('git side')
  await act(() => panels.returnToThreadDocksPanel('a'))
  expect(areas()).toBe('')
  const content = [{ kind: 'file', path: '/up/offer.pdf' }]
  const message = { ...item, type: 'user_message', state: 'completed', payload: { content } } as RuntimeItem
  await act(() =>
    useAppStore.setState({
      runtimeItemIdsByThread: { b: ['m'] },
      runtimeItemsByIdByThread: { a: { i: item }, b: { m: message } },
    }),
  )
  await expect.poll(areas).toBe('git side')
  await act(() => panels.setThreadDocksPanelOpen(false))

  // A terminal of another folder is hidden, unless it is pinned.
  await act(() => terminal.setState({ isOpen: true, activeProjectId: 'p1' }))
  expect(areas()).toBe('')
  await act(() => useAppStore.getState().setFocusedPane('a'))
  expect(areas()).toBe('right')
  await act(() => useSharedSettingsStore.setState({ terminalPosition: 'right' }))
  expect(areas()).toBe('right side')
})

it('switches the files panel to the focused thread unless it is locked or has unsaved edits', async () => {
  const panels = usePanelStore.getState()
  const editor = useFileEditorStore.getState()
  panels.setFilesPanelContext({ projectId: 'p1', projectName: 'p1', rootLabel: 'p1' })
  useAppStore.getState().setFocusedPane('b')
  panels.toggleRightPanelFollowsThread()
  syncRightPanelToFocusedThread('files')
  expect(usePanelStore.getState().filesPanelContext?.projectId).toBe('p1')
  panels.toggleRightPanelFollowsThread()

  const unsaved = { path: 'a', status: 'ready', content: 'x', savedContent: '', isDirty: true } as never
  useFileEditorStore.setState({ buffers: { a: unsaved } })
  syncRightPanelToFocusedThread('files')
  expect(usePanelStore.getState().filesPanelContext?.projectId).toBe('p1')
  editor.discardFileChanges('a')
  syncRightPanelToFocusedThread('files')
  expect(usePanelStore.getState().filesPanelContext).toEqual({
    projectId: 'p2',
    projectName: 'p2',
    worktreePath: '/trees/b',
    rootLabel: 'fix',
  })
  expect(useFileEditorStore.getState().rootContext?.projectLocation).toMatchObject({ path: '/trees/b' })
})

it('switches the panels to the project of a draft unless they already show a worktree of it', () => {
  const panels = usePanelStore.getState()
  panels.setGitReviewAsPanel(true)
  const shownBeside = (projectId: string) => {
    const worktree = { projectId: 'p2', worktreePath: '/trees/b' }
    panels.setGitReviewContext(worktree)
    panels.setFilesPanelContext({ ...worktree, projectName: 'p2', rootLabel: 'fix' })
    useAppStore.setState({ view: { kind: 'draft', projectId } })
    syncRightPanelToFocusedThread('git')
    syncRightPanelToFocusedThread('files')
    const { gitReviewContext, filesPanelContext } = usePanelStore.getState()
    return [gitReviewContext, filesPanelContext].map((shown) => [shown?.projectId, shown?.worktreePath])
  }
  expect(shownBeside('p2')).toEqual([
    ['p2', '/trees/b'],
    ['p2', '/trees/b'],
  ])
  expect(shownBeside('p1')).toEqual([
    ['p1', undefined],
    ['p1', undefined],
  ])
})

it("shows the focused thread's folder in the panels after the worktree shown there was removed", () => {
  const panels = usePanelStore.getState()
  const shown = () => {
    const { gitReviewContext: git, filesPanelContext: files } = usePanelStore.getState()
    return [git?.projectId, files?.projectId]
  }
  panels.setGitReviewAsPanel(true)
  panels.setGitReviewContext(null)
  panels.setFilesPanelContext(null)
  for (const [pane, projectId] of [
    ['b', undefined],
    ['a', 'p1'],
  ] as const) {
    useAppStore.getState().setFocusedPane(pane)
    syncRightPanelToFocusedThread('git')
    syncRightPanelToFocusedThread('files')
    expect(shown()).toEqual([projectId, projectId])
  }
})

it.each([
  ['shows the changes of a new worktree', null, { projectId: 'p2', worktreePath: '/trees/b' }],
  ['keeps the changes that the user is viewing', { projectId: 'p1' }, { projectId: 'p1' }],
])('the git panel %s when the git status arrives', async (_what, gitContext, shown) => {
  const panels = usePanelStore.getState()
  panels.setGitReviewAsPanel(true)
  panels.setGitReviewContext(gitContext)
  useAppStore.getState().setFocusedPane('b')
  const { act } = await renderHook(() => useFollowFocusedThread('git', { gitContext }))
  await new Promise(requestAnimationFrame)
  expect(usePanelStore.getState().gitReviewContext).toEqual(gitContext)
  const { setWorktreeStatus } = useGitStatusStore.getState()
  await act(() => setWorktreeStatus(worktreeKey('p2', '/trees/b'), testStatus()))
  await new Promise(requestAnimationFrame)
  expect(usePanelStore.getState().gitReviewContext).toEqual(shown)
})

it('switches the terminal panel to the folder of the focused thread', async () => {
  terminal.setState({ isOpen: true, activeProjectId: 'p1' })
  const { act } = await renderHook(() => useRightPanelThreadLock())
  // Wait until the terminal panel has switched to this folder. The panel switches one frame late, and would
  // skip the folder if the focus moved to another thread before that.
  await expect.poll(() => scopes.length).toBe(1)
  await act(() => useAppStore.getState().setFocusedPane('b'))
  await expect
    .poll(() => scopes)
    .toEqual([
      ['p1', null],
      ['p2', '/trees/b'],
    ])
})

it('hides an opened terminal of another machine beside a thread or draft of this one, unless it is pinned', async () => {
  useAppStore.setState({
    projects: [testProject('p1'), testProject('far', { remoteServerId: 'attic' })],
    threads: [testThread('a'), testThread('c', { projectId: 'far' })],
    view: { kind: 'thread', panes: ['a', 'c'] },
    focusedPaneId: 'c',
  })
  terminal.setState({ ...terminal.getInitialState(), tabs: [{ ...tab, id: '3', projectId: 'far' }] })
  const { result, act } = await renderHook(() => {
    useRightPanelThreadLock()
    return useTerminalPanelVisible()
  })
  const isShown = () => result.current
  await act(() => terminal.getState().openPanel('far'))
  expect(isShown()).toBe(true)
  await act(() => useAppStore.getState().setFocusedPane('a'))
  expect(isShown()).toBe(false)
  await act(() => useAppStore.getState().setFocusedPane('c'))
  expect(isShown()).toBe(true)

  await act(() => terminal.getState().openPanel('far'))
  await act(() => useAppStore.setState({ view: { kind: 'draft', projectId: 'p1' } }))
  expect(isShown()).toBe(false)
  // The user opens it from the list of projects.
  await act(() => terminal.getState().openPanel('far'))
  expect(isShown()).toBe(true)
  await act(() => {
    usePanelStore.getState().toggleRightPanelFollowsThread()
    useAppStore.setState({ view: { kind: 'thread', panes: ['a'] } })
  })
  expect(isShown()).toBe(true)
})

it.each([
  ['thread', { kind: 'thread', panes: ['h'] }],
  ['draft', { kind: 'draft', projectId: HOME_PROJECT_ID }],
])('leaves the terminals of another machine beside a %s without a project', (_what, view) => {
  useAppStore.setState({
    projects: [
      testProject(HOME_PROJECT_ID),
      testProject('p1'),
      testProject('far', { remoteServerId: 'attic' }),
    ],
    threads: [testThread('h', { projectId: HOME_PROJECT_ID })],
    view: view as never,
    focusedPaneId: 'h',
  })
  terminal.setState({ isOpen: true, activeProjectId: 'p1' })
  syncRightPanelToFocusedThread('terminal')
  expect(scopes).toEqual([])
  terminal.setState({ activeProjectId: 'far' })
  syncRightPanelToFocusedThread('terminal')
  expect(scopes).toEqual([[HOME_PROJECT_ID, null]])
})

it('leaves the files of another machine even if the editor has unsaved text, which it keeps', () => {
  useAppStore.setState({ projects: [testProject('p1'), testProject('p2', { remoteServerId: 'attic' })] })
  const panels = usePanelStore.getState()
  panels.setFilesPanelContext({ projectId: 'p2', projectName: 'p2', rootLabel: 'p2' })
  const unsaved = { path: 'a', status: 'ready', content: 'x', savedContent: '', isDirty: true } as never
  useFileEditorStore.setState({ buffers: { a: unsaved } })
  syncRightPanelToFocusedThread('files')
  expect(usePanelStore.getState().filesPanelContext?.projectId).toBe('p1')
  expect(useFileEditorStore.getState().buffers).toEqual({ a: unsaved })
  useFileEditorStore.getState().discardFileChanges('a')
})

it("updates an open review when its thread's folder changes, but not when the focus moves", async () => {
  usePanelStore.setState({ gitReviewContext: { projectId: 'p1' }, gitOverlayOpen: true })
  const { act } = await renderHook(() => useReviewThreadLock())
  const shown = () => usePanelStore.getState().gitReviewContext
  await act(() => useAppStore.getState().setFocusedPane('b'))
  await act(() => useAppStore.getState().setFocusedPane('a'))
  expect(shown()).toEqual({ projectId: 'p1' })
  await act(() => useAppStore.setState({ threads: [testThread('a', { worktreePath: '/trees/a' })] }))
  expect(shown()).toEqual({ projectId: 'p1', worktreePath: '/trees/a' })
  await act(() => useAppStore.setState({ threads: [testThread('a')] }))
  expect(shown()).toEqual({ projectId: 'p1' })
})

it("doesn't render a component again if the data that it uses hasn't changed", async () => {
  let renders = 0
  const { act } = await renderHook(() => {
    renders += 1
    useThreadPanes()
    usePendingThreadLaunch('a')
    useLiveThreadIds(useAppStore(useShallow((state) => selectProjectThreads(state.threads, 'p2'))))
    useThreadWorkingInBackground('a')
    useRunningRunActionIds('p1')
    useHiddenWorkspaceProjectIds()
    useThreadDockSummary('a', useVisibleThreadGoal('a'), useVisibleThreadPlan('a'))
    useVisibleBackgroundTasks('a')
    useThreadFileOutputGroups('a')
    usePanelVisibility()
  })
  const before = renders
  await act(() => {
    const { threads, projects } = useAppStore.getState()
    useAppStore.setState({ threads: [...threads], projects: [...projects], draftVisit: 7 })
    usePanelStore.getState().openCreateProjectModal()
    terminal.setState({ tabs: [...terminal.getState().tabs] })
  })
  expect(renders).toBe(before)
})
