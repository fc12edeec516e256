/*
 * Runs host lists through `applyRemoteRows` and checks which projects, threads, panes and
 * workspaces the app store then holds. `refresh` is the common path: it stores a host's lists in
 * `remoteServers` and then applies them. Rows are sent with the host's own ids, such as `shop`,
 * while the store is read with the ids that `p` and `th` derive from host and id. The stores are
 * module-wide, so `beforeEach` empties them before a test builds its state by a first refresh.
 */
import { beforeEach, describe, expect, it, vi } from 'vitest'
import { HOME_PROJECT_ID, type Project } from '../../contracts/records/projects/project.ts'
import type { Thread } from '../../contracts/records/threads/thread.ts'
import { useSharedSettingsStore } from '../../contracts/settings/sharedSettingsStore.ts'
import { disposeConnectedHost } from '../../runtime/connections/connectedHost.ts'
import { remoteProjectId, remoteThreadId } from '../../runtime/values/remoteIds.ts'
import { useAppStore } from '../../state/app/store.ts'
import { testProject, testThread } from '../../state/app/testStore.ts'
import { recordHostThreadCreation } from '../../state/threads/hostThreadCreation.ts'
import { pinThread } from '../../state/threads/holds.ts'
import { beginProjectRemoval, settlePendingProject } from '../catalog/removalPendingProjects.ts'
import { setRemoteProjectSynced } from '../servers/serverActions.ts'
import { remoteServers } from '../servers/state.ts'
import { emptyStoredServers } from '../servers/storedServers.ts'
import { setActiveWorkspaceId } from './activeWorkspace.ts'
import { applyRemoteRows, type RemoteRowsOptions } from './applyRemoteRows.ts'
import { watchRemoteProjectWorkspaces } from './watchRemoteProjectWorkspaces.ts'
import { usePanelStore } from '../../state/panels/usePanelStore.ts'

const host = 'desk'
const p = (id: string) => remoteProjectId(host, id)
const th = (id: string) => remoteThreadId(host, id)
const shownThreads = () => useAppStore.getState().threads.map(({ id }) => id)
const project = (id: string) => useAppStore.getState().projects.find((row) => row.id === p(id))

/** Applies a host's lists like a refresh does. */
function refresh(projects: Project[], threads: Thread[], options?: RemoteRowsOptions, key = host) {
  // The lists are stored as well as applied. The test that excludes a project shows it again
  // without another refresh, and still expects its rows back.
  remoteServers.setState(({ runtime }) => ({
    runtime: { ...runtime, [key]: { status: 'online', projects, threads } },
  }))
  applyRemoteRows(key, projects, threads, options)
}

/**
 * Tests share these two objects, so sending `shop` twice sends the identical object. Tests that
 * need an equal but different one clone it.
 */
const [shop, site] = [testProject('shop'), testProject('site')]
const oldThread = (id: string, fields?: Partial<Thread>) => testThread(id, { projectId: 'shop', ...fields })

beforeEach(() => {
  disposeConnectedHost(host)
  remoteServers.setState({ ...emptyStoredServers, runtime: {} })
  useAppStore.setState({ projects: [], threads: [], view: { kind: 'home' } })
  useSharedSettingsStore.setState({ workspaces: [] })
})

it('keeps projects with the same path separate if they are on two hosts', () => {
  refresh([shop], [oldThread('a')])
  refresh([shop], [oldThread('a')], {}, 'laptop')
  const { projects, threads } = useAppStore.getState()
  expect(projects.map(({ location }) => location)).toEqual([
    { ...shop.location, remoteServerId: host },
    { ...shop.location, remoteServerId: 'laptop' },
  ])
  // Both threads were sent with the project id `shop`. Two different ids here show that each
  // thread was tied to the project of its own host.
  expect(new Set(threads.map(({ projectId }) => projectId)).size).toBe(2)
})

it('does not notify subscribers when the host sends the same lists again', () => {
  refresh([shop, site], [oldThread('a'), oldThread('b')])
  refresh([site], [], {}, 'laptop')
  // The comparison is by identity for each of the three values, so even an equal copy of a list
  // would call the listener.
  const listener = vi.fn()
  const stop = useAppStore.subscribe((state) => [state.projects, state.threads, state.view], listener, {
    equalityFn: (a, b) => a.every((value, index) => value === b[index]),
  })
  // The clone and the newly built threads equal the earlier rows but are other objects. Comparing
  // rows by identity alone would therefore count as a change. The rows of `laptop` are in the
  // store too and must stay untouched.
  refresh([structuredClone(shop), site], [oldThread('a'), oldThread('b')])
  expect(listener).not.toHaveBeenCalled()
  stop()
})

describe("a host's list of threads", () => {
  const now = () => new Date().toISOString()

  // Each id stands for one case: `pinned` has a hold, `launching` a pending launch and `creating`
  // an unconfirmed creation, while `gone` has nothing that keeps it.
  it('removes the threads that are missing from it, unless the host may not know them yet', () => {
    refresh(
      [shop],
      ['gone', 'pinned', 'launching', 'creating'].map((id) => oldThread(id)),
    )
    const release = pinThread(th('pinned'))
    recordHostThreadCreation(th('creating'), { commandId: 'c' })
    // This thread goes straight into the store, so it needs the ids that a refresh would otherwise
    // derive. No list has contained it and it was created just now, which is what keeps it through
    // the next refresh.
    const born = testThread(th('born'), {
      projectId: p('shop'),
      remoteServerId: host,
      remoteId: 'born',
      createdAt: now(),
    })
    useAppStore.setState((state) => ({
      threads: [born, ...state.threads],
      pendingThreadLaunches: { [th('launching')]: 'go' },
    }))
    refresh([shop], [])
    expect(shownThreads()).toEqual(['born', 'pinned', 'launching', 'creating'].map(th))

    // The host has now listed the thread `born`. If a later list lacks it, the thread was deleted on the
    // host.
    release()
    // With the hold and the launch gone, `pinned` and `launching` lose their protection and drop
    // out at the next refresh. `creating` stays to the end, because its creation is still
    // unconfirmed.
    useAppStore.setState({ pendingThreadLaunches: {} })
    refresh([shop], [oldThread('born', { createdAt: now() })])
    refresh([shop], [])
    expect(shownThreads()).toEqual([th('creating')])
  })

  it('restores a deleted thread only if the host has sent it again', () => {
    refresh([shop], [oldThread('a')])
    useAppStore.getState().deleteThread(th('a'))
    // The list still has `a`, but `servedThreadIds` says that the host sent only `b` this time.
    // The row of `a` is thus a leftover from before the deletion and must not bring the thread
    // back.
    refresh([shop], [oldThread('a')], { servedThreadIds: new Set(['b']) })
    expect(shownThreads()).toEqual([])
    refresh([shop], [oldThread('a')], { servedThreadIds: new Set(['a']) })
    expect(shownThreads()).toEqual([th('a')])
  })
})

it('closes the pane of a thread that was archived elsewhere', () => {
  refresh([shop], [oldThread('a'), oldThread('b')])
  useAppStore.setState({ view: { kind: 'thread', panes: [th('a'), th('b')] } })
  // The thread is still in the list, so its pane must close because of `archived` and not because
  // the row is missing. The other pane stays open.
  refresh([shop], [oldThread('a', { archived: true }), oldThread('b')])
  expect(useAppStore.getState().view).toEqual({ kind: 'thread', panes: [th('b')] })
})

it('replaces a local thread status only when the host sends the thread again', () => {
  const rows = [oldThread('a')]
  refresh([shop], rows)
  useAppStore
    .getState()
    .updateThreadRuntime(th('a'), { status: 'working', attention: 'working', canResumeWithConfig: true })
  // Both refreshes pass the same row objects. Only the options differ: here no thread counts as
  // sent, so the local status stays, while without options the host's row wins.
  refresh([shop], rows, { partial: true, servedThreadIds: new Set() })
  expect(useAppStore.getState().threads[0]).toMatchObject({ status: 'working' })
  refresh([shop], rows)
  expect(useAppStore.getState().threads[0]).toMatchObject({ status: 'idle', canResumeWithConfig: false })
})

it("hides a host's project when the user excludes it, and can show it again", () => {
  refresh([shop, site], [oldThread('a'), oldThread('b', { projectId: 'site' })])
  const news = { status: 'working', attention: 'working', canResumeWithConfig: true } as const
  // This status exists only in the store, not in the host's rows. It shows whether hiding and
  // showing `shop` leaves the threads of other projects alone.
  useAppStore.getState().updateThreadRuntime(th('b'), news)
  setRemoteProjectSynced(host, 'shop', false)
  expect(project('shop')).toBeUndefined()
  expect(shownThreads()).toEqual([th('b')])
  setRemoteProjectSynced(host, 'shop', true)
  expect(project('shop')).toBeDefined()
  // `toMatchObject` also compares the length of arrays, so there are exactly two threads, with `a`
  // back in front of `b`.
  expect(useAppStore.getState().threads).toMatchObject([{ id: th('a') }, { id: th('b'), ...news }])
})

it('keeps a removed project hidden while older lists still include it', () => {
  refresh([shop, site], [])
  // The row has to be read before `deleteProject`, since the lookup finds nothing afterwards.
  beginProjectRemoval(project('shop')!)
  useAppStore.getState().deleteProject(p('shop'))
  refresh([shop, site], [])
  expect(project('shop')).toBeUndefined()
  refresh([site], [])
  // The host has confirmed the removal. If the project reappears, the same folder was added again.
  refresh([shop, site], [])
  expect(project('shop')).toBeDefined()
  settlePendingProject(p('shop'))
})

describe('the workspace of a project', () => {
  const workspaces = ['w1', 'w2'].map((id) => ({ id, name: id }))
  // Runs after the outer `beforeEach`, which empties the list of workspaces.
  beforeEach(() => {
    useSharedSettingsStore.setState({ workspaces })
    setActiveWorkspaceId('w1')
  })

  it('is taken from a project with the same name or from the host, and otherwise is the active one', () => {
    useAppStore.setState({ projects: [testProject('local', { name: 'shop', workspaceId: 'w2' })] })
    refresh([shop, { ...site, workspaceId: 'w2' }, testProject('new'), testProject(HOME_PROJECT_ID)], [])
    // In order: `shop` follows the local namesake in `w2`, `site` has no namesake and takes the
    // host's `w2`, `new` has neither and gets the active `w1`, and the home project gets none.
    expect(['shop', 'site', 'new', HOME_PROJECT_ID].map((id) => project(id)?.workspaceId)).toEqual([
      'w2',
      'w2',
      'w1',
      undefined,
    ])
  })

  it('is empty if the project with the same name is in no workspace', () => {
    useAppStore.setState({ projects: [testProject('local', { name: 'shop' })] })
    refresh([shop], [])
    // Checked first because the next line would also pass if the project were missing. The active
    // workspace is `w1`, so an undefined workspace shows that the namesake takes precedence over
    // it.
    expect(project('shop')).toBeDefined()
    expect(project('shop')?.workspaceId).toBeUndefined()
  })

  it('stays as the user chose it', () => {
    refresh([shop], [])
    const stop = watchRemoteProjectWorkspaces()
    // This change doesn't come from a host, so the watcher records it as the user's choice. It
    // does so during the call, and watching can stop right after.
    useAppStore.getState().setProjectWorkspace(p('shop'), 'w2')
    stop()
    expect(remoteServers.getState().explicitProjectWorkspaceIds).toEqual({ desk: { shop: true } })
    // Without the old row, `w2` can only come from the stored choice. The host's `w1` must not
    // override it.
    useAppStore.setState({ projects: [] })
    refresh([{ ...shop, workspaceId: 'w1' }], [])
    expect(project('shop')?.workspaceId).toBe('w2')
  })
})

it('closes the review of a project that its host no longer has', () => {
  refresh([shop, site], [])
  usePanelStore.getState().setGitReviewContext({ projectId: p('shop') })
  // Losing `site` must leave the review of `shop` open. Only the empty list that follows closes
  // it.
  refresh([shop], [])
  expect(usePanelStore.getState().gitReviewContext).not.toBeNull()
  refresh([], [])
  expect(usePanelStore.getState().gitReviewContext).toBeNull()
})
