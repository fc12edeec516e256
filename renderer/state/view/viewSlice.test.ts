/*
 * Runs the view actions on a whole test store, so the slice, the layout helpers and the stored
 * split sizes are checked together. A test builds a store from a starting view, threads and extra
 * state, calls actions taken from getState(), and then reads the state again, because a snapshot
 * taken earlier doesn't change. The last test applies a repeatable random sequence of actions and
 * hands the view to checkRules after each step. The helpers at the end walk layouts, pick drop
 * targets, freeze views and produce the random numbers.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import type { Thread } from '../../contracts/records/threads/thread.ts'
import type { RuntimeItem } from '../conversation/items/types.ts'
import { createTestStore, testThread } from '../app/testStore.ts'
import type { AppState } from '../app/types.ts'
import { createTestWebStorage } from '../testWebStorage.ts'
import { listLayoutPaneIds, type PaneLayout, type PaneLayoutTarget } from './paneLayout.ts'
import { resolvePaneLayout } from './rowLayout.ts'
import { readSplitSizes, splitSizesKey } from './splitSizes.ts'
import type { ThreadView, WorkspaceView } from './workspaceView.ts'

// Split sizes are kept in local storage under pane ids, and the tests reuse ids such as 'a' and
// 'b', so each test gets its own storage. Vitest runs the returned function as cleanup after the
// test.
beforeEach(() => {
  vi.stubGlobal('localStorage', createTestWebStorage())
  return () => vi.unstubAllGlobals()
})

const threadView = (...panes: string[]): ThreadView => ({ kind: 'thread', panes })
const grouped = (id: string, groupId = 'g') => testThread(id, { groupId, groupName: 'Group' })
/**
 * The extra state is spread last, so it wins over the view and the threads.
 */
const storeWith = (view: WorkspaceView, threads: Thread[] = [], state: Partial<AppState> = {}) =>
  createTestStore({ view, threads, ...state })
/**
 * Falls back to the kind of the view, so a failed expectation names the view that was open instead
 * of its panes.
 */
const panesOf = ({ view }: AppState) => (view.kind === 'thread' ? view.panes : view.kind)

it('opens a thread in the first pane, or only focuses it if it is already shown', async () => {
  const store = await storeWith(threadView('a', 'b'), [testThread('c', { status: 'finished' })])
  store.getState().openThread('c')
  expect(panesOf(store.getState())).toEqual(['c', 'b'])
  expect(store.getState().threads[0]?.status).toBe('idle')
  // Keeps the view object itself: the toBe check below fails if focusing a shown thread builds an
  // equal copy.
  const { view } = store.getState()
  store.getState().openThread('b')
  expect(store.getState()).toMatchObject({ focusedPaneId: 'b' })
  expect(store.getState().view).toBe(view)
})

it('opens the group of a thread with its last layout', async () => {
  // 'lonely' is the only member of group 'h', so it opens as a plain thread view without an
  // activeGroupId.
  const threads = [grouped('a'), grouped('b'), grouped('lonely', 'h'), testThread('x')]
  const store = await storeWith({ kind: 'home' }, threads)
  const { openThread, splitPaneById, openThreadSideBySide } = store.getState()
  openThread('lonely')
  expect(store.getState().view).toEqual(threadView('lonely'))
  openThread('a')
  expect(store.getState().view).toEqual({ ...threadView('a', 'b'), activeGroupId: 'g' })
  // This split gives the group a tree of its own, and the next call adds a second pane from
  // outside the group.
  splitPaneById('x', 'b', 'top')
  openThreadSideBySide('lonely')
  openThread('x') // Shown beside the group, but not a member.
  expect(store.getState().view).toEqual(threadView('x'))
  // The group returns without 'x' and 'lonely', which are not members, but keeps the tree that the
  // split created.
  openThread('b')
  expect(panesOf(store.getState())).toEqual(['a', 'b'])
  expect(store.getState().view).toHaveProperty('paneLayout')
  // Changes the order while the group is shown. Opening the schedules then saves that order, and
  // opening 'a' brings it back as b, a.
  store.getState().swapPanes('a', 'b')
  store.getState().openSchedules()
  openThread('a')
  expect(panesOf(store.getState())).toEqual(['b', 'a'])
})

it('shows an archived thread alone instead of the group that it no longer belongs to', async () => {
  // The archived record still carries its groupId, so that field alone can't decide whether to
  // open the group.
  const threads = [grouped('a'), grouped('b'), { ...grouped('old'), archived: true }]
  const store = await storeWith({ kind: 'home' }, threads)
  store.getState().openThread('old')
  expect(store.getState().view).toEqual(threadView('old'))
})

it('dissolves a group when one of its two panes is closed', async () => {
  const store = await storeWith({ kind: 'home' }, [grouped('a'), grouped('b')])
  store.getState().openGroupGrid('g')
  store.getState().closePane('a')
  expect(store.getState().view).toEqual(threadView('b'))
  // Tests for the presence of the keys, because a groupId left behind as undefined would pass a
  // comparison of values.
  expect(store.getState().threads.map((thread) => 'groupId' in thread || 'groupName' in thread)).toEqual([
    false,
    false,
  ])
})

it('arranges a large group in two rows', async () => {
  const ids = ['a', 'b', 'c', 'd', 'e']
  const store = await storeWith(
    { kind: 'home' },
    ids.map((id) => grouped(id)),
  )
  store.getState().openGroupGrid('g')
  // The layout is resolved from the view here, so the check holds whether the view stores rows or
  // a tree.
  const layout = resolvePaneLayout(store.getState().view as ThreadView)
  expect(layout).toMatchObject({ kind: 'split', axis: 'horizontal' })
  expect(layout?.kind === 'split' && layout.children.map((row) => listLayoutPaneIds(row).length)).toEqual([
    3, 2,
  ])
})

it('inserts and moves panes by their index, with and without a custom layout', async () => {
  const store = await storeWith(threadView('a', 'b'))
  const { insertPaneAtIndex, movePaneToIndex, splitPaneById } = store.getState()
  // Indexes outside the list are clamped: 99 appends the pane and -1 puts it first, which gives
  // first, a, b, last.
  insertPaneAtIndex('last', 99)
  insertPaneAtIndex('first', -1)
  // The index is a gap in the list before the pane is taken out. Gap 2 of first, a, b, last lies
  // before 'b', so 'first' ends up at position 1.
  movePaneToIndex('first', 2)
  expect(panesOf(store.getState())).toEqual(['a', 'first', 'b', 'last'])
  expect(store.getState().view).not.toHaveProperty('paneLayout')
  splitPaneById('below', 'b', 'bottom')
  // With a tree, the index counts leaves in reading order. The panes are a, first, b, below, last,
  // so 3 puts 'new' between 'b' and 'below'.
  insertPaneAtIndex('new', 3)
  movePaneToIndex('a', 99)
  const view = store.getState().view as ThreadView
  expect(view.panes).toEqual(['first', 'b', 'new', 'below', 'last', 'a'])
  // The list of panes and the leaves of the tree hold the same ids in the same order, and code
  // that changes one must change the other.
  expect(listLayoutPaneIds(view.paneLayout!)).toEqual(view.panes)
})

it('replaces a draft pane with its thread, even if that thread is already shown', async () => {
  const store = await storeWith(threadView('a', 'draft:p1#1', 'draft:p2#2'), [], { lastDraftProjectId: 'p2' })
  store.getState().setFocusedPane('draft:p1#1')
  // The focus follows the renamed pane, or it would stay on an id that is no longer shown.
  store.getState().replacePaneId('draft:p1#1', 'new')
  expect(store.getState().focusedPaneId).toBe('new')
  // 'a' is already on screen, so the two panes merge into one instead of showing the same id
  // twice.
  store.getState().replacePaneId('new', 'a')
  expect(panesOf(store.getState())).toEqual(['a', 'draft:p2#2'])
  // This draft belongs to the project in lastDraftProjectId, so closing it clears that field too.
  store.getState().closePane('draft:p2#2')
  expect(store.getState().lastDraftProjectId).toBeNull()
})

it('opens a draft beside threads, but replaces a group with it', async () => {
  // 'a' belongs to a group, but this view has no activeGroupId, so the first draft is placed
  // beside it.
  const store = await storeWith(threadView('a'), [grouped('a'), grouped('b')])
  store.getState().openDraftSideBySide('p1')
  expect(panesOf(store.getState())).toEqual(['a', expect.stringMatching(/^draft:p1#/)])
  store.getState().openGroupView('g')
  store.getState().openDraftSideBySide('p1')
  // Both openings count as visits, hence 2, and the group's layout is saved before the draft
  // replaces it.
  expect(store.getState()).toMatchObject({
    view: { kind: 'draft', projectId: 'p1' },
    lastDraftProjectId: 'p1',
    draftVisit: 2,
    groupLayouts: { g: { panes: ['a', 'b'] } },
  })
})

it('drops pending requests to scroll to new prompts when asked to scroll to the end', async () => {
  const item = (id: string, type: string, parentItemId?: string) =>
    ({ id, type, parentItemId, state: 'completed', payload: {}, streams: {} }) as RuntimeItem
  // 'u2' is the last user message but has a parent, so the newest top-level one is 'u1'. That is
  // the id expected in afterItemId below.
  const items = [
    item('u1', 'user_message'),
    item('a1', 'assistant_message'),
    item('u2', 'user_message', 'a1'),
  ]
  const store = await storeWith({ kind: 'home' }, [], {
    runtimeItemIdsByThread: { t: items.map(({ id }) => id) },
    runtimeItemsByIdByThread: { t: Object.fromEntries(items.map((each) => [each.id, each])) },
  })
  const { requestChatScrollToPrompt, requestChatScrollToBottom } = store.getState()
  requestChatScrollToPrompt('t', true)
  // The second accumulating call raises the remaining count from 1 to 2 instead of starting again.
  requestChatScrollToPrompt('t', true)
  expect(store.getState().chatScrollToPromptRequests).toEqual({ t: { afterItemId: 'u1', remaining: 2 } })
  requestChatScrollToBottom('t')
  expect(store.getState()).toMatchObject({
    chatScrollToPromptRequests: {},
    chatScrollToBottomTokens: { t: 1 },
  })
})

it("doesn't notify subscribers when an action changes nothing", async () => {
  const store = await storeWith(threadView('a', 'b'))
  let wakes = 0
  store.subscribe(() => wakes++)
  const actions = store.getState()
  // The view has two panes, so index 2 is just past the end.
  actions.replacePaneAtIndex('c', 2)
  actions.replacePaneById('a', 'b')
  // 'a' is already shown as the first pane, so it can't become the second as well.
  actions.replaceSecondPane('a')
  actions.splitPaneById('c', 'gone', 'left')
  actions.movePaneToLayoutTarget('a', { paneId: 'a', edge: 'left' })
  actions.swapPanes('a', 'gone')
  // 'a' already stands before 'b', so the order stays the same.
  actions.reorderPanes('a', 'b', 'before')
  actions.openGroupView('none')
  actions.closePane('gone')
  actions.closeGroupView()
  actions.clearComposerFocusRequest('a')
  actions.clearChatPromptAnchor('a')
  expect(wakes).toBe(0)
})

it('keeps the pane layout valid through 10,000 random steps', async () => {
  // The seed is fixed, so a failure at a given step can be reproduced by running the test again.
  const random = seededRandom(20260301)
  // The values must not be empty. The random number is below 1, so the index stays within the
  // list.
  const pick = <T>(values: readonly T[]): T => values[Math.floor(random() * values.length)]!
  const ids = Array.from({ length: 9 }, (_, index) => `t${index}`)
  const store = await storeWith(
    { kind: 'home' },
    ids.map((id, index) => testThread(id, index < 5 ? { groupId: index < 3 ? 'g' : 'h' } : {})),
  )
  // The cast also covers views of other kinds, which have no panes at run time. The fallback turns
  // those into an empty list.
  const shown = () => (store.getState().view as ThreadView).panes ?? []
  const layout = () => (shown().length > 0 ? resolvePaneLayout(store.getState().view as ThreadView) : null)
  // Mixes panes on screen, drafts included, with ids that may not be shown, so actions also meet
  // missing panes.
  const anyPane = () => pick([...shown(), ...ids])
  const edge = () => pick(['left', 'right', 'top', 'bottom'] as const)
  // Gives -1 to 5, so indexes before the start and past the end of small views occur too.
  const index = () => Math.floor(random() * 7) - 1
  // Closing fills three of the 18 entries, which makes it likelier than any single other step and
  // lets the layouts shrink again.
  const steps: ((actions: AppState) => void)[] = [
    (actions) => actions.openThread(pick(ids)),
    (actions) => actions.openThreadSideBySide(pick(ids)),
    (actions) => actions.openDraftSideBySide('p1'),
    (actions) => actions.openGroupView(pick(['g', 'h'])),
    (actions) => actions.openGroupGrid(pick(['g', 'h'])),
    (actions) => actions.splitPaneById(pick(ids), anyPane(), edge()),
    (actions) => actions.insertPaneAtLayoutTarget(pick(ids), randomTarget(layout(), random)),
    (actions) => actions.insertPaneAtIndex(pick(ids), index(), index()),
    (actions) => actions.movePaneToIndex(anyPane(), index(), index()),
    (actions) => actions.movePaneToLayoutTarget(anyPane(), randomTarget(layout(), random)),
    (actions) => actions.movePaneToLayoutTarget(anyPane(), { paneId: anyPane(), edge: edge() }),
    (actions) => actions.swapPanes(anyPane(), anyPane()),
    (actions) => actions.replacePaneById(pick(ids), anyPane()),
    (actions) => actions.replacePaneAtIndex(pick(ids), index()),
    (actions) => actions.replacePaneId(anyPane(), pick(ids)),
    (actions) => actions.closePane(anyPane()),
    (actions) => actions.closePane(anyPane()),
    (actions) => actions.closePane(anyPane()),
  ]
  let mostPanes = 0
  for (let step = 0; step < 10_000; step += 1) {
    // Modules run in strict mode, so an action that changes the current view in place throws here
    // instead of going unnoticed.
    freeze(store.getState().view)
    pick(steps)(store.getState())
    // Closing panes can dissolve groups. When fewer than four of the five grouped threads still
    // have a group, the records are rebuilt so that the group actions keep having something to
    // open.
    if (store.getState().threads.filter(({ groupId }) => groupId).length < 4) {
      store.setState({
        threads: ids.map((id, i) => testThread(id, i < 5 ? { groupId: i < 3 ? 'g' : 'h' } : {})),
      })
    }
    mostPanes = Math.max(mostPanes, shown().length)
    checkRules(store.getState().view, step)
  }
  // Shows that the walk reached at least nine panes, so the rules were not only checked on small
  // layouts.
  expect(mostPanes).toBeGreaterThan(8)
})

function checkRules(view: WorkspaceView, step: number): void {
  if (view.kind !== 'thread') return
  const layout = resolvePaneLayout(view)
  const leaves = layout ? listLayoutPaneIds(layout) : []
  // Each entry is a message or false, and the false ones are filtered out, so one error can name
  // several broken rules.
  const faults = [
    new Set(view.panes).size !== view.panes.length && 'a pane twice',
    leaves.join() !== view.panes.join() && 'panes that are not the leaves',
    new Set(slotsOf(layout)).size !== leaves.length && 'a slot twice',
    ...splitsOf(layout).flatMap((split) => {
      // Equal shares are returned when nothing fitting is stored. The tolerance below absorbs
      // rounding, as in three shares of 100 / 3.
      const sizes = readSplitSizes(splitSizesKey(split), split.children.length)
      const total = sizes.reduce((sum, size) => sum + size, 0)
      return [
        split.children.length < 2 && 'a split of one',
        Math.abs(total - 100) > 0.01 && 'sizes that do not add up',
      ]
    }),
  ].filter(Boolean)
  if (faults.length > 0) throw new Error(`Step ${step}: ${faults.join(', ')} in ${JSON.stringify(view)}`)
}

function splitsOf(layout: PaneLayout | null) {
  const all = [layout]
  // The loop also visits nodes pushed while it runs, so it reaches nested splits without
  // recursion.
  for (const node of all) if (node?.kind === 'split') all.push(...node.children)
  return all.flatMap((node) => (node?.kind === 'split' ? node : []))
}

function slotsOf(layout: PaneLayout | null): string[] {
  if (!layout) return []
  // A leaf without a slot id counts under its pane id.
  return layout.kind === 'leaf' ? [layout.slotId ?? layout.paneId] : layout.children.flatMap(slotsOf)
}

/** Returns a random place where the user could drop a pane. */
function randomTarget(layout: PaneLayout | null, random: () => number): PaneLayoutTarget {
  const path: number[] = []
  let node = layout
  // Goes one level deeper with a chance of 0.7, so the path may end at a leaf or at a split. An
  // empty path means the whole layout.
  while (node?.kind === 'split' && random() < 0.7) {
    const index = Math.floor(random() * node.children.length)
    path.push(index)
    node = node.children[index]!
  }
  const axis = random() < 0.5 ? 'vertical' : 'horizontal'
  // A split with three children has four gaps along its own axis, indexes 0 to 3. Across the axis,
  // or at a leaf, only the two sides remain.
  const places = node?.kind === 'split' && node.axis === axis ? node.children.length + 1 : 2
  return { path, axis, index: Math.floor(random() * places) }
}

function freeze(value: unknown): void {
  // Frozen objects are skipped along with their contents, which also ends the recursion on shared
  // or circular references.
  if (typeof value !== 'object' || value === null || Object.isFrozen(value)) return
  Object.freeze(value)
  Object.values(value).forEach(freeze)
}

/** mulberry32: a small generator that returns the same numbers on every machine. */
function seededRandom(seed: number): () => number {
  let state = seed
  return () => {
    // The bitwise OR wraps the sum to a signed 32-bit integer, so the state never grows past the
    // exact range of numbers.
    state = (state + 0x6d2b79f5) | 0
    let mixed = Math.imul(state ^ (state >>> 15), 1 | state)
    mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed
    // The unsigned shift makes the result non-negative, and dividing by 2 to the power of 32 keeps
    // it at 0 or above and below 1.
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 4294967296
  }
}
