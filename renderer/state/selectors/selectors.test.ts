/*
 * Checks the selectors for panes, sub-agents, background work and project threads, and also which
 * panel tabs are visible. Some cases run against a real test store, while the sub-agent ones build
 * a bare slice of runtime state by hand. Several assertions use `toBe` on arrays: there the
 * identity of the result is the point, because subscribers render again when they get a new array.
 */
import { expect, it } from 'vitest'
import type { RuntimeItem, ThreadRuntimeState } from '../conversation/items/types.ts'
import { createTestStore, testProject, testThread } from '../app/testStore.ts'
import { EMPTY_BOTTOM_PANEL_DOCKS, type RightPanelTab } from '../panels/panelState.ts'
import { isPanelTabShown } from '../panels/isPanelTabShown.ts'
import {
  selectActiveProjectId,
  selectActiveWorktreePath,
  selectFocusedPaneId,
  selectIsThreadShown,
} from './panes.ts'
import {
  selectIsWorkingInBackground,
  selectSubAgentItemIds,
  selectThreadHasActiveNativeSubAgent,
  selectThreadIdsWithActiveNativeSubAgent,
} from './subAgents.ts'
import { selectProjectThreads } from './threads.ts'

const panes = (...ids: string[]) => ({ kind: 'thread' as const, panes: ids })

it('returns the project, the worktree and the focused pane of the current view', async () => {
  const store = await createTestStore({
    projects: [testProject('p1')],
    threads: [testThread('a', { projectId: 'p2' }), testThread('b', { worktreePath: '/trees/b' })],
    view: panes('draft:p1#1', 'a', 'b'),
    focusedPaneId: 'closed',
  })
  // Reads the state anew on each call, so the same three selectors can be checked after every
  // change of the view.
  const select = () => {
    const state = store.getState()
    return [selectActiveProjectId(state), selectActiveWorktreePath(state), selectFocusedPaneId(state)]
  }
  // The project comes from the draft id in the first pane, the worktree from the third pane, as
  // `a` has none, and the unknown focused id falls back to the first pane.
  expect(select()).toEqual(['p1', '/trees/b', 'draft:p1#1'])
  store.setState({ view: panes('a', 'b'), focusedPaneId: 'b' })
  expect(select()).toEqual(['p2', '/trees/b', 'b'])
  store.setState({ view: { kind: 'experiment', experimentId: 'e', projectId: 'p1' } })
  // The store still holds `b` as the focused id, but an experiment view has no panes, so both the
  // worktree and the focus are null.
  expect(select()).toEqual(['p1', null, null])
})

it('counts a thread as shown while it is still being opened', async () => {
  const store = await createTestStore({ view: panes('a', 'b'), pendingActiveThreadId: 'c' })
  const shown = () => ['a', 'b', 'c'].filter((id) => selectIsThreadShown(store.getState(), id))
  // `a` sits in the first pane, which is about to show `c`. Once nothing is pending, the panes
  // alone decide.
  expect(shown()).toEqual(['b', 'c'])
  store.getState().setPendingActiveThread(null)
  expect(shown()).toEqual(['a', 'b'])
})

/**
 * Builds the state of one thread `t`. Items get the ids `i0`, `i1` and so on by position, which
 * the expectations below refer to, and are started tool calls unless a field is overridden.
 */
function runtime(items: Partial<RuntimeItem>[], version = 1) {
  const ids = items.map((_item, index) => `i${index}`)
  const entries = items.map((item, index) => {
    const full = { id: ids[index]!, type: 'tool_call', state: 'started', payload: {}, streams: {}, ...item }
    return [full.id, full as RuntimeItem] as const
  })
  return {
    runtimeItemIdsByThread: { t: ids },
    runtimeItemsByIdByThread: { t: Object.fromEntries(entries) },
    runtimeStructuralVersionByThread: { t: version },
  } satisfies Partial<ThreadRuntimeState>
}

const workflow = { name: 'Workflow' }
const subAgent = { isSubAgent: true }

it('lists the running sub-agents of a thread', () => {
  const state = runtime([
    { payload: workflow },
    { payload: workflow, observedLive: true },
    { payload: { ...workflow, status: 'error' }, observedLive: true },
    { payload: subAgent, state: 'completed' },
    { payload: subAgent },
    { payload: subAgent, parentItemId: 'i4' },
  ])
  // Only `i1` and `i4` remain. `i0` was never observed live, `i2` failed, `i3` is completed and
  // `i5` has a parent item.
  expect(selectSubAgentItemIds(state, 't')).toEqual(['i1', 'i4'])
  // The copied state shares its inner maps with the first one, so the cached array must come back.
  expect(selectSubAgentItemIds(state, 't')).toBe(selectSubAgentItemIds({ ...state }, 't'))

  const threads = [testThread('t')]
  const liveIds = selectThreadIdsWithActiveNativeSubAgent(state, threads)
  expect(liveIds).toEqual(['t'])
  const later = { ...state, runtimeStructuralVersionByThread: { t: 2 } }
  // The new version map forces the list to be computed again. Its content is still `t`, so the
  // earlier array is returned.
  expect(selectThreadIdsWithActiveNativeSubAgent(later, threads)).toBe(liveIds)
  const over = runtime([{ payload: subAgent, state: 'completed' }], 3)
  expect(selectThreadHasActiveNativeSubAgent(over, 't')).toBe(false)
})

// Every case has one background task, so the third row shows that a task alone doesn't count for
// an idle thread. Fields left out default to a working thread with a closed turn, no attention and
// no sub-agent.
it.each([
  ['does not work in the background while its turn is running', { open: true }, false],
  ['works in the background while one of its tasks continues', {}, true],
  ['does not work in the background if it is idle without a sub-agent', { status: 'idle' as const }, false],
  [
    'works in the background if it is idle with a sub-agent',
    { status: 'idle' as const, subAgent: true },
    true,
  ],
  [
    'does not work in the background while it waits for the user',
    { attention: 'needs_reply' as const, subAgent: true },
    false,
  ],
])('a thread %s', async (_name, given, expected) => {
  const {
    open = false,
    status = 'working',
    attention = 'none',
    subAgent: hasSubAgent = false,
  } = given as {
    open?: boolean
    status?: 'idle' | 'working'
    attention?: 'none' | 'needs_reply'
    subAgent?: boolean
  }
  const store = await createTestStore({
    threads: [testThread('t', { status, attention })],
    runtimeOpenTurnByThread: { t: open },
    runtimeBackgroundTasksByThread: {
      t: [{ taskId: '1', kind: 'command', category: 'command', description: '' }],
    },
  })
  expect(selectIsWorkingInBackground(store.getState(), 't', hasSubAgent)).toBe(expected)
})

it('groups threads by project, without archived ones', () => {
  const threads = [testThread('a'), testThread('b', { archived: true }), testThread('c', { projectId: 'p2' })]
  expect(selectProjectThreads(threads, 'p1').map(({ id }) => id)).toEqual(['a'])
  // Asking twice must give the same array, not an equal copy.
  expect(selectProjectThreads(threads, 'p2')).toBe(selectProjectThreads(threads, 'p2'))
  expect(selectProjectThreads(threads, 'none')).toEqual([])
})

// The expected tabs follow the order of `tabs` below, not the order in which they were selected.
// In the third row the terminal is selected but sits at the bottom, and `git` is shown beside it.
it.each<[RightPanelTab, 'right' | 'bottom', RightPanelTab[]]>([
  ['browser', 'bottom', ['terminal', 'browser']],
  ['browser', 'right', ['browser']],
  ['terminal', 'bottom', ['git', 'terminal']],
  ['notes', 'bottom', ['terminal', 'notes']],
])(
  'with the tab %s selected and the terminal at the %s, the panels %j are shown',
  (rightPanelTab, terminalPosition, shown) => {
    const tabs: RightPanelTab[] = ['git', 'files', 'terminal', 'browser', 'notes']
    const state = { rightPanelTab, rightPanelSplit: null, bottomPanelDocks: EMPTY_BOTTOM_PANEL_DOCKS }
    expect(tabs.filter((tab) => isPanelTabShown(state, terminalPosition, tab))).toEqual(shown)
    // A tab docked at the bottom is visible only while the terminal is there too.
    const docked = { ...state, bottomPanelDocks: { left: 'files' as const, right: null } }
    expect(isPanelTabShown(docked, terminalPosition, 'files')).toBe(terminalPosition === 'bottom')
  },
)
