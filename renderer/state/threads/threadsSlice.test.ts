/*
 * Runs the thread actions on a complete test store and compares the resulting state, so the
 * helpers behind the slice are covered too. Tests that concern other parts of the app pass in
 * their own notices and collect what is sent. The store's clock stands at TEST_NOW, which makes
 * ages and time stamps exact.
 */
import { describe, expect, it } from 'vitest'
import { createTestStore, TEST_NOW, testThread } from '../app/testStore.ts'
import { createNotices } from '../app/notices.ts'
import type { NewThread } from './createThread.ts'

/**
 * Without a `threadId` the store assigns one, so tests that look the thread up later pass their
 * own.
 */
const newThread = (fields: Partial<NewThread> = {}): NewThread => ({
  projectId: 'p1',
  agentKind: 'codex',
  config: { model: 'm1' },
  ...fields,
})
const ids = (list: { id: string }[]) => list.map(({ id }) => id)
const DAY = 86_400_000
/**
 * Gives the ISO time that lies this many days before the store's clock, so age limits can be
 * tested from both sides.
 */
const daysAgo = (days: number) => new Date(Date.parse(TEST_NOW) - days * DAY).toISOString()

describe('a new thread', () => {
  // A title of only spaces counts as missing, so the prompt is used: its heading mark goes, and so
  // does the second line.
  it.each([
    ['the given title', { title: ' Fix it ', prompt: 'other' }, 'Fix it'],
    ['the first words of its prompt', { title: ' ', prompt: '# Make the\n  list' }, 'Make the'],
  ])('is titled with %s', async (_name, fields, title) => {
    const store = await createTestStore()
    expect(store.getState().createThread(newThread(fields)).title).toBe(title)
  })

  // The view starts with panes a and b. Pane "x" is not among them, so the new thread falls back
  // to being shown alone, and with `focus: false` the view must stay as it was.
  it.each([
    ['alone', {}, { kind: 'thread', panes: ['new'] }],
    ['in place of another pane', { replacePaneId: 'b' }, { kind: 'thread', panes: ['a', 'new'] }],
    [
      'alone if the pane that it should replace is gone',
      { replacePaneId: 'x' },
      { kind: 'thread', panes: ['new'] },
    ],
    ['only in the list', { focus: false }, { kind: 'thread', panes: ['a', 'b'] }],
  ])('is shown %s', async (_name, fields, view) => {
    const store = await createTestStore({
      threads: [testThread('a'), testThread('b')],
      view: { kind: 'thread', panes: ['a', 'b'] },
    })
    store.getState().createThread(newThread({ threadId: 'new', ...fields }))
    expect(store.getState().view).toEqual(view)
    // The list gets the new thread first in all four cases, even when no pane shows it.
    expect(store.getState().threads[0]?.id).toBe('new')
  })

  it('is announced to its host, unless it came from there', async () => {
    const notices = createNotices()
    const announced: string[] = []
    notices.threadCreated.listen(({ id }) => announced.push(id))
    const store = await createTestStore({}, { notices })
    store.getState().createThread(newThread({ threadId: 'mine' }))
    // The slice sends `threadCreated` for both threads, so the second one must be held back by the
    // notices, once they are told that the change comes from the host.
    notices.setHostOriginatedApplication(() => true)
    store.getState().createThread(newThread({ threadId: 'theirs' }))
    expect(announced).toEqual(['mine'])
  })
})

it('switches the agent, and drops what belonged to the old session', async () => {
  const thread = testThread('t1', {
    sessionRef: { providerSessionId: 's', discoveredAt: TEST_NOW },
    done: true,
    doneAt: TEST_NOW,
    starred: true,
  })
  const store = await createTestStore({
    threads: [thread],
    runtimeContextByThread: { t1: { usedTokens: 1 } },
    runtimeItemIdsByThread: { t1: ['i1'] },
  })
  // The hold lasts until both checks of the pending launches are done.
  const release = store.getState().holdPendingInput('t1')
  const target = { agentKind: 'codex', config: { model: 'm2' }, presentationMode: 'gui' } as const
  store.getState().applyProviderSwitch('t1', target)
  expect(store.getState().pendingByThreadId.t1?.launches).toHaveLength(1)
  // Switching again before the first launch has gone out must cancel it, not queue a second one
  // behind it.
  store.getState().applyProviderSwitch('t1', { ...target, agentKind: 'claude' })
  expect(store.getState().pendingByThreadId).toEqual({})
  release()

  const [switched] = store.getState().threads
  expect(switched).toMatchObject({ agentKind: 'claude', status: 'launching', done: false, starred: true })
  // The key itself must be gone. A `sessionRef` left behind as undefined would fail here.
  expect(switched).not.toHaveProperty('sessionRef')
  expect(switched).not.toHaveProperty('doneAt')
  expect(store.getState()).toMatchObject({
    runtimeContextByThread: {},
    runtimeItemIdsByThread: { t1: ['i1'] },
  })
})

it('deletes a thread with everything kept under its id', async () => {
  const notices = createNotices()
  const forgotten: string[] = []
  notices.threadForgotten.listen((id) => forgotten.push(id))
  const store = await createTestStore({}, { notices })
  store.getState().createThread(newThread({ threadId: 'gone', worktreeProvisioning: true }))
  store.getState().createThread(newThread({ threadId: 'kept' }))
  // These records are filled by hand so that the deletion has something to clean up in each of
  // them.
  store.setState({
    view: { kind: 'thread', panes: ['gone', 'kept'] },
    runtimeOpenTurnByThread: { gone: true },
    fileCheckpointsByThread: { gone: {} },
    openSubAgentByThread: { gone: null },
  })
  store.getState().deleteThread('gone')
  // Searches the whole state as text, so the id is found as a key or as a value. A new record kept
  // by thread id is only covered if it is filled above.
  expect(JSON.stringify(store.getState())).not.toContain('gone')
  expect(forgotten).toEqual(['gone'])
})

it('archives old done threads except starred ones, and keeps the time of their last activity', async () => {
  // The two times differ on purpose: `doneAt` decides whether a thread is due, and `updatedAt`
  // must come through unchanged.
  const done = { done: true, doneAt: daysAgo(4), updatedAt: daysAgo(5) }
  const store = await createTestStore({
    threads: [
      testThread('old', done),
      testThread('starred', { ...done, starred: true }),
      testThread('of a host', { ...done, remoteServerId: 'desk' }),
      testThread('recent', { ...done, doneAt: daysAgo(2) }),
    ],
    view: { kind: 'thread', panes: ['old', 'recent'] },
  })
  // Zero days switches automatic archiving off, rather than archiving at once.
  store.getState().archiveOldDoneThreads(0)
  expect(store.getState().threads.some(({ archived }) => archived)).toBe(false)
  // With a limit of 3 days, "old" was done 4 days ago and is due, while "recent" was done 2 days
  // ago and is not.
  store.getState().archiveOldDoneThreads(3)
  const archived = store.getState().threads.filter((thread) => thread.archived)
  expect(archived).toEqual([testThread('old', { ...done, archived: true, archivedAt: TEST_NOW })])
  expect(store.getState().view).toEqual({ kind: 'thread', panes: ['recent'] })
})

// The ages of 31 and 29 days lie on either side of the limit of 30. "open" is older than both but
// was never archived, so it stays, along with its prompt anchor.
it('purges threads that were archived long ago', async () => {
  const store = await createTestStore({
    threads: [
      testThread('old', { archived: true, archivedAt: daysAgo(31) }),
      testThread('recent', { archived: true, archivedAt: daysAgo(29) }),
      testThread('of a host', { archived: true, archivedAt: daysAgo(31), remoteServerId: 'desk' }),
      testThread('open', { updatedAt: daysAgo(90) }),
    ],
    chatPromptAnchorIds: { old: 'i1', open: 'i2' },
  })
  store.getState().purgeStaleArchivedThreads(30)
  expect(ids(store.getState().threads)).toEqual(['recent', 'of a host', 'open'])
  expect(store.getState().chatPromptAnchorIds).toEqual({ open: 'i2' })
})

describe('moving threads', () => {
  // Threads a to d belong to one project, and x and y between them to another.
  const list = ['a', 'x', 'b', 'c', 'y', 'd'].map((id) =>
    testThread(id, { projectId: 'xy'.includes(id) ? 'p2' : 'p1' }),
  )
  // Within a project, the other project's threads keep their places. Moving d before a turns a, b,
  // c, d into d, a, b, c, which fill places 1, 3, 4 and 6 around x and y: "dxabyc". In the block
  // move, y belongs to another project than the target and is left where it is.
  it.each([
    ['works within a project', 'reorderThreads', ['d', 'a', 'before'], 'dxabyc'],
    ['does not work across projects', 'reorderThreads', ['d', 'x', 'before'], 'axbcyd'],
    [
      'works across projects in the list of all threads',
      'reorderThreadsAcrossProjects',
      ['d', 'x', 'before'],
      'adxbcy',
    ],
    ['can move several threads together', 'reorderThreadBlock', [['a', 'c', 'y'], 'd', 'after'], 'bxdayc'],
    [
      'does not move several threads onto themselves',
      'reorderThreadBlock',
      [['a', 'c'], 'c', 'after'],
      'axbcyd',
    ],
  ] as const)('%s', async (_name, action, args, order) => {
    const store = await createTestStore({ threads: list })
    ;(store.getState()[action] as (...args: unknown[]) => void)(...args)
    expect(ids(store.getState().threads).join('')).toBe(order)
  })
})
