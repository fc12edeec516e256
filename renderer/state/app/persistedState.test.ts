/*
 * Seeds in-memory storage with a record, lets a store read it and checks the resulting state, then
 * changes the state and checks which record was written. The reading tests use `hydrate`, except
 * where a change has to come before `rehydrate`. The writing tests look at the last entry of
 * `written` or compare the identity of its records. The final test counts notifications for
 * actions without effect.
 */
import { describe, expect, it } from 'vitest'
import type { WorkspaceView } from '../view/workspaceView.ts'
import { createAppStore } from './createAppStore.ts'
import type { AppEnv } from './env.ts'
import {
  createTestEnv,
  createTestStore,
  memoryStorage,
  TEST_NOW,
  testProject,
  testThread,
} from './testStore.ts'
import type { PersistedState } from './types.ts'

/**
 * Resolves once the stored record has been merged, so callers can inspect the state at once.
 * `written` also receives later records, so read it after acting.
 */
async function hydrate(state: PersistedState, version = 5, env: Partial<AppEnv> = {}) {
  const { storage, written } = memoryStorage({ state, version })
  const store = createAppStore(createTestEnv(env), storage)
  await store.persist.rehydrate()
  return { store, written }
}

describe('reading the stored app state', () => {
  it('corrects the archive and done times of threads that an earlier version stored', async () => {
    const updatedAt = '2025-01-01T00:00:00.000Z'
    const { store } = await hydrate(
      {
        threads: [
          testThread('archived', { archived: true, updatedAt }),
          testThread('done', { done: true, updatedAt }),
          testThread('open', { doneAt: updatedAt, sessionConfigOptions: [] }),
        ],
      },
      3,
    )
    const [archived, done, open] = store.getState().threads
    expect(archived?.archivedAt).toBe(updatedAt)
    expect(done?.doneAt).toBe(updatedAt)
    // The stray `doneAt` is cleared because `done` isn't set, and the session options are
    // stripped, which leaves a plain thread.
    expect(open).toEqual(testThread('open'))
    // This map isn't in the stored record. Merging rebuilds it from each thread's `config`.
    expect(store.getState().lastRuntimeConfigByThreadId.open).toEqual({ model: 'm1' })
  })

  it('keeps the view that the user opened while the state was being read', async () => {
    const { storage } = memoryStorage({
      state: {
        view: { kind: 'schedules' },
        lastDraftProjectId: 'p9',
        groupLayouts: { g: { panes: ['t1'] } },
      },
      version: 5,
    })
    const store = createAppStore(createTestEnv(), storage)
    // Opening a draft before the read means that the home view is no longer untouched, so the
    // stored view and `p9` are both refused. Group layouts are judged separately: the store has
    // none yet, so it takes the stored ones.
    store.setState({ view: { kind: 'draft', projectId: 'p1' } })
    await store.persist.rehydrate()
    expect(store.getState()).toMatchObject({
      view: { kind: 'draft', projectId: 'p1' },
      lastDraftProjectId: 'p1',
      groupLayouts: { g: { panes: ['t1'] } },
    })
  })

  it('shows the home view if the stored view is of an unknown kind', async () => {
    const { store } = await hydrate({ view: { kind: 'canvas' } as never, groupLayouts: {} }, 6)
    expect(store.getState().view).toEqual({ kind: 'home' })
  })

  it("doesn't restore the main window's panes in a window for a single thread", async () => {
    const saved: PersistedState = { view: { kind: 'thread', panes: ['t1'] }, groupLayouts: {} }
    const { store } = await hydrate(saved, 5, { showsOneThread: () => true })
    expect(store.getState().view).toEqual({ kind: 'home' })
  })

  it('moves the threads, drafts and panes of a duplicate project to the project that is kept', async () => {
    // Equal locations make `gone` a duplicate of `kept`, so its id has to be replaced even inside
    // pane ids: `draft:gone#x` becomes `draft:kept#x`.
    const location = { kind: 'posix', path: '/code/same' } as const
    const { store } = await hydrate({
      projects: [testProject('kept', { location }), testProject('gone', { location })],
      threads: [testThread('t1', { projectId: 'gone' })],
      view: {
        kind: 'thread',
        panes: ['t1', 'draft:gone#x'],
        paneLayout: {
          kind: 'split',
          axis: 'vertical',
          children: [
            { kind: 'leaf', paneId: 't1' },
            { kind: 'leaf', paneId: 'draft:gone#x' },
          ],
        },
      },
      lastDraftProjectId: 'gone',
      groupLayouts: { g: { panes: ['draft:gone#y'] } },
    })
    const state = store.getState()
    expect(state.projects.map(({ id }) => id)).toEqual(['kept'])
    // Searching the whole serialised state also catches ids left in the pane layout, the group
    // layouts or `lastDraftProjectId`.
    expect(JSON.stringify(state)).not.toContain('gone')
    expect(state.view).toMatchObject({ panes: ['t1', 'draft:kept#x'] })
  })

  it('keeps threads and session options that exist only in memory', async () => {
    const sessionRef = { providerSessionId: 's', discoveredAt: TEST_NOW }
    const { store } = await hydrate({ threads: [testThread('stored', { sessionRef })] })
    const sessionConfigOptions = [{ type: 'select', role: 'model' }]
    store.getState().updateThreadRuntime('stored', {
      status: 'idle',
      attention: 'none',
      canResumeWithConfig: false,
      sessionConfigOptions,
    })
    store.getState().createThread({
      threadId: 'new',
      projectId: 'p1',
      agentKind: 'codex',
      config: { model: 'm1' },
      worktreeProvisioning: true,
    })
    // Storage holds neither the options nor the thread `new`, since writing strips the former and
    // leaves out threads with an unfinished worktree. Merging must take both from memory, and it
    // puts such threads first.
    await store.persist.rehydrate()
    expect(store.getState().threads).toMatchObject([{ id: 'new' }, { id: 'stored', sessionConfigOptions }])
  })
})

describe('the stored app state', () => {
  it("doesn't list a thread as working if its message hasn't reached the host yet", async () => {
    const { store, written } = await hydrate({})
    const working = { status: 'working', attention: 'working' } as const
    // The pending input marks the message of `sending` as unconfirmed, so that thread is stored as
    // idle. `working` has none and keeps its status.
    store.getState().holdPendingInput('sending')
    store.setState({ threads: [testThread('sending', working), testThread('working', working)] })
    expect(written.at(-1)?.state.threads?.map(({ status }) => status)).toEqual(['idle', 'working'])
  })

  it('is written only when its content has changed', async () => {
    const { store, written } = await hydrate({ threads: [testThread('t1')] })
    store.setState({ runtimeOpenTurnByThread: { t1: true } })
    // Counts distinct objects, because an unchanged record is returned as the same object.
    // `runtimeOpenTurnByThread` isn't among the fields compared for this, so clearing it must not
    // add one.
    const before = new Set(written.map(({ state }) => state)).size
    store.setState({ runtimeOpenTurnByThread: {} })
    expect(new Set(written.map(({ state }) => state)).size).toBe(before)
  })

  const shown = (panes: string[]): WorkspaceView => ({ kind: 'thread', panes })
  // Each row gives the title, whether the client is a browser, the open view, the stored view and
  // the stored thread ids.
  it.each([
    ['a browser stores its list of threads', true, shown(['t1']), shown(['t1']), ['t1', 'far']],
    [
      'a browser does not store a thread whose worktree is still being created',
      true,
      shown(['making']),
      { kind: 'home' },
      ['t1', 'far'],
    ],
    ['a desktop window stores only the view', false, shown(['t1']), shown(['t1']), undefined],
    [
      "a desktop window does not store the view of a paired host's thread",
      false,
      shown(['far']),
      { kind: 'home' },
      undefined,
    ],
  ])('%s', async (_name, inBrowser, view, savedView, savedThreads) => {
    const { storage, written } = memoryStorage()
    const store = createAppStore(createTestEnv({ isBrowserHost: () => inBrowser }), storage)
    await store.persist.rehydrate()
    // The rows share these threads: an ordinary one, one whose worktree is unfinished and one on a
    // paired host.
    store.setState({
      threads: [testThread('t1'), testThread('making'), testThread('far', { remoteServerId: 'desk' })],
      provisioningWorktreeThreadIds: { making: true },
      view,
    })
    expect(written.at(-1)?.state.view).toEqual(savedView)
    expect(written.at(-1)?.state.threads?.map(({ id }) => id)).toEqual(savedThreads)
  })
})

it("doesn't notify subscribers of actions that change nothing", async () => {
  const store = await createTestStore({ threads: [testThread('t1')], projects: [testProject('p1')] })
  let calls = 0
  store.subscribe(() => (calls += 1))
  const { actions } = { actions: store.getState() }
  store.setState({})
  actions.renameThread('t1', 't1')
  // This time is older than the thread's `updatedAt`, which must not move backwards.
  actions.touchThread('t1', '2000-01-01T00:00:00.000Z')
  actions.updateThreadRuntime('t1', { status: 'idle', attention: 'none', canResumeWithConfig: false })
  actions.markThreadExited('unknown')
  actions.addProject({ kind: 'posix', path: '/code/p1' })
  actions.setProjectDisabled('p1', false)
  actions.finishWorktreeProvisioning('t1')
  // Unlike `clearPendingSteer`, this action calls `set` without checking for an entry first, so
  // its silence rests on `dropKey` and the store noticing that nothing has changed.
  actions.clearAllPendingSteer('t1')
  actions.reorderThreads('t1', 't1', 'after')
  expect(calls).toBe(0)
  expect(store.getState().threads[0]?.updatedAt).toBe(TEST_NOW)
})
