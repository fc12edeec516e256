/*
 * Tests how rows from a host are merged into the app store, how a manual order is applied, and
 * what becomes of threads, drafts and panels when local projects are removed. The tests write to
 * the real stores, call the functions directly and read the state back. Before each test, only the
 * listed fields of the app store are reset, so a test that needs panels or experiments sets them
 * itself.
 */
import { beforeEach, describe, expect, it, vi } from 'vitest'
import { useAppStore } from '../../state/app/store.ts'
import { testProject, testThread } from '../../state/app/testStore.ts'
import { mergeIncomingThreadRow } from '../../state/threads/mergeIncomingThreadRow.ts'
import { usePanelStore } from '../../state/panels/usePanelStore.ts'
import { commitOptimisticCatalogEdit } from '../catalog/optimisticEdits.ts'
import { useExperimentsStore } from '../../state/app/useExperimentsStore.ts'
import { applyManualOrder } from './applyManualOrder.ts'
import { commitManagedProjectRows, commitManagedThreadRows } from './commitManagedRows.ts'
import { removeLocalProjectRows } from './removeLocalRows.ts'

const state = useAppStore.getState
const none = new Set<string>()
/**
 * Belongs to a paired host but has the plain id `x`, so that a row of the window's own back end
 * can have the same id.
 */
const paired = testThread('x', { remoteServerId: 'desk', remoteId: 'x' })

beforeEach(() => {
  useAppStore.setState({
    projects: [],
    threads: [testThread('a'), paired, testThread('b')],
    view: { kind: 'home' },
    lastRuntimeConfigByThreadId: {},
    pendingByThreadId: {},
  })
})

it('does not notify subscribers when the host sends unchanged threads', () => {
  const page = Array.from({ length: 100 }, (_, index) => testThread(`t${index}`))
  commitManagedThreadRows(page, none)
  const listener = vi.fn()
  const stop = useAppStore.subscribe(listener)
  // The clones have equal data but are new objects, so the merge has to compare contents to find
  // that nothing changed.
  commitManagedThreadRows(structuredClone(page), none)
  stop()
  expect(listener).not.toHaveBeenCalled()
})

it("applies the host's rows, but keeps local edits, newer rows and threads of other hosts", async () => {
  // The write stays pending until `finish` is called, so the new title is still unconfirmed when
  // the host's rows arrive.
  let finish = () => {}
  const renamed = commitOptimisticCatalogEdit({
    kind: 'thread',
    row: testThread('a'),
    patch: { title: 'mine' },
    apply: () => undefined,
    write: () => new Promise<void>((resolve) => (finish = resolve)),
    restore: () => undefined,
  })
  const rows = ['a', 'b', 'x', 'new'].map((id) => testThread(id, { title: 'host', starred: true }))
  commitManagedThreadRows(rows, new Set(['b']))
  // `a` keeps the local title but takes the star from the host, and `b` is skipped as stale. The
  // paired `x` is no match for the incoming `x`, since only local rows are matched by id, so that
  // one is appended as a separate thread.
  expect(state().threads.map(({ id, title, starred }) => [id, title, starred])).toEqual([
    ['a', 'mine', true],
    ['x', 'x', false],
    ['b', 'b', false],
    ['x', 'host', true],
    ['new', 'host', true],
  ])
  // The write has to resolve first, or the next line would wait forever.
  finish()
  await renamed
})

it('closes the panes of threads that were archived elsewhere', () => {
  useAppStore.setState({ view: { kind: 'thread', panes: ['a', 'b'] } })
  commitManagedThreadRows([testThread('a', { archived: true })], none)
  expect(state().view).toEqual({ kind: 'thread', panes: ['b'] })
  // An archived row without `archivedAt` gets its `updatedAt` instead, so a time is expected here
  // in either case.
  expect(state().threads[0]).toMatchObject({ archivedAt: expect.any(String) })
})

it("changes a project's MCP servers only if the host's row includes them", () => {
  const mcpServers = [{ id: 's', name: 'Search' }]
  useAppStore.setState({ projects: [testProject('p', { mcpServers })] })
  commitManagedProjectRows([testProject('p', { name: 'New' })])
  expect(state().projects).toEqual([testProject('p', { name: 'New', mcpServers })])
  // An empty list is a value, so it replaces the known servers, whereas the omitted field above
  // left them in place.
  commitManagedProjectRows([testProject('p', { name: 'New', mcpServers: [] })])
  expect(state().projects).toEqual([testProject('p', { name: 'New', mcpServers: [] })])
})

it('keeps the earliest known start time of the current turn', () => {
  const at = (seconds: number) => new Date(seconds * 1000).toISOString()
  const working = (fields = {}) => testThread('a', { status: 'working', ...fields })
  const local = working({ activeTurnStartedAt: at(5) })
  const merge = (fields: object) => mergeIncomingThreadRow(state(), local, working(fields)).thread
  // The host's 8 is later than the known 5, so nothing changes, and `toBe` checks that the local
  // object itself is returned.
  expect(merge({ activeTurnStartedAt: at(8) })).toBe(local)
  expect(merge({ activeTurnStartedAt: at(3) }).activeTurnStartedAt).toBe(at(3))
  // The turn end at 7 differs from the local thread's, so the start at 8 belongs to another turn
  // and replaces 5.
  expect(merge({ activeTurnStartedAt: at(8), lastTurnEndedAt: at(7) }).activeTurnStartedAt).toBe(at(8))
  expect(merge({ status: 'launching' }).activeTurnStartedAt).toBe(at(5))
  // A turn that waits for a reply is still the same turn, so its start stays at 5.
  expect(merge({ status: 'needs_reply', activeTurnStartedAt: at(8) }).activeTurnStartedAt).toBe(at(5))
})

describe("the manual order of a host's rows", () => {
  const rows = ['a', 'x', 'b', 'c'].map((id) => ({ id }))
  const order = (ids: string[]) =>
    applyManualOrder(rows, ({ id }) => id !== 'x', ids)
      .map(({ id }) => id)
      .join('')

  it('leaves rows of other hosts in their places', () => {
    // The rows other than `x` occupy places 0, 2 and 3. The ranked `c` and `a` fill the first two
    // of these, the unranked `b` follows, and `x` stays at place 1.
    expect(order(['c', 'a'])).toBe('cxab')
    // A repeated id counts once, at its first position.
    expect(order(['c', 'a', 'c'])).toBe('cxab')
  })
  it.each([
    ['is empty', []],
    ['is the current one', ['a', 'b', 'c']],
    ['contains only an unknown row', ['unknown']],
  ])('changes nothing if the order %s', (_case, ids) => {
    // `toBe` requires the same array, not just an equal one, so that an order without effect
    // causes no change in the store.
    expect(applyManualOrder(rows, ({ id }) => id !== 'x', ids)).toBe(rows)
  })
})

it('moves threads and drafts of a removed project to another project with the same folder', () => {
  const text = (content: string) => ({ segments: [{ kind: 'text' as const, content }], attachments: [] })
  // `kept` and `gone` share this folder, which makes `kept` the project that takes over.
  const location = { kind: 'posix', path: '/code/shop' } as const
  const projects = [
    testProject('kept', { location }),
    testProject('gone', { location }),
    testProject('other'),
  ]
  useAppStore.setState({
    projects,
    threads: [testThread('a', { projectId: 'gone' })],
    view: { kind: 'thread', panes: ['draft:gone#1', 'a'] },
    draftContents: { kept: text('kept'), gone: text('stored') },
  })
  usePanelStore.setState({ projectSettingsId: 'gone' })
  const experiment = { id: 'e', projectId: 'gone', candidates: [] }
  // The cast lets the test use an experiment with just the fields that matter here.
  useExperimentsStore.setState({ experiments: { e: experiment as never } })

  removeLocalProjectRows(['gone'])
  // The pane of a draft contains the project's id, so `draft:gone#1` has to become `draft:kept#1`
  // to stay open.
  expect(state()).toMatchObject({
    projects: [{ id: 'kept' }, { id: 'other' }],
    threads: [{ id: 'a', projectId: 'kept' }],
    view: { panes: ['draft:kept#1', 'a'] },
  })
  // Neither text is lost: the one of the remaining project comes first, then a blank line, then
  // the moved one.
  expect(
    state().draftContents.kept?.segments.map((segment) => 'content' in segment && segment.content),
  ).toEqual(['kept', '\n\n', 'stored'])
  expect(usePanelStore.getState().projectSettingsId).toBe('kept')
  expect(useExperimentsStore.getState().experiments.e?.projectId).toBe('kept')
})

it('closes the review and the threads of a project that was removed elsewhere', () => {
  useAppStore.setState({
    projects: [testProject('shop'), testProject('site')],
    threads: [testThread('a', { projectId: 'shop' }), testThread('b', { projectId: 'site' })],
    view: { kind: 'thread', panes: ['a', 'b'] },
  })
  usePanelStore.getState().setGitReviewContext({ projectId: 'shop' })
  removeLocalProjectRows(['shop'])
  expect(usePanelStore.getState().gitReviewContext).toBeNull()
  // No project takes over here, so thread `a` disappears together with its pane, while `b` of the
  // other project stays open.
  expect(state()).toMatchObject({ threads: [{ id: 'b' }], view: { panes: ['b'] } })
})
