/*
 * Checks that archiving threads and removing a project change the store before the host answers,
 * and that a failed write puts everything back. Each test passes its own write function, which
 * decides whether and when the host command succeeds. The store is reset before each test, but the
 * pending removals live in a module map that isn't, so a test that removes a project also has to
 * end that removal.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { useAppStore } from '../../state/app/store.ts'
import { testProject, testThread } from '../../state/app/testStore.ts'
import { archiveThreadsOptimistically, removeProjectOptimistically } from './optimisticRemovals.ts'
import { absorbPendingProjectRows, settlePendingProject } from './removalPendingProjects.ts'

const [shop, site, blog] = ['shop', 'site', 'blog'].map((id) => testProject(id))
const threads = ['a', 'b'].map((id) => testThread(id, { projectId: 'site' }))
const state = useAppStore.getState

beforeEach(() => {
  useAppStore.setState({
    projects: [shop!, site!, blog!],
    threads,
    pendingByThreadId: {},
    view: { kind: 'draft', projectId: 'site' },
  })
})

const failure = new Error('busy')
const fail = async () => {
  throw failure
}
const archived = () => state().threads.map((thread) => thread.archived)

it('sends a single command when the same threads are archived twice', async () => {
  // Both id orders sort to the key `thread:remove-group:a:b`, so the second call joins the first.
  const write = vi.fn(async () => undefined)
  await Promise.all([
    archiveThreadsOptimistically(['b', 'a'], write),
    archiveThreadsOptimistically(['a', 'b'], write),
  ])
  expect(write).toHaveBeenCalledOnce()
  expect(archived()).toEqual([true, true])
})

it('restores threads and their panes when archiving fails', async () => {
  const view = { kind: 'thread' as const, panes: ['a', 'b'] }
  useAppStore.setState({ view })
  const failing = archiveThreadsOptimistically(['a', 'b'], fail)
  expect(state().view).toMatchObject({ panes: [] })
  await expect(failing).rejects.toBe(failure)
  expect(archived()).toEqual([false, false])
  expect(state().view).toBe(view)
})

it('removes a project at once, and does not let an older list bring it back', async () => {
  let finish = () => {}
  // The write is called before the removal's first await, so `finish` already holds the resolver
  // when it is used below.
  const removal = removeProjectOptimistically(site!, () => new Promise<void>((resolve) => (finish = resolve)))
  expect(state()).toMatchObject({ projects: [shop, blog], view: { kind: 'home' } })
  finish()
  await removal
  expect(state().threads).toEqual([])
  expect(absorbPendingProjectRows([shop!, site!])).toEqual([shop])
  // A successful removal still filters lists until it is settled.
  settlePendingProject('site')
  expect(absorbPendingProjectRows([shop!, site!])).toHaveLength(2)
})

it('restores a project in its former place when the host refuses to remove it', async () => {
  const { view } = state()
  await expect(removeProjectOptimistically(site!, fail)).rejects.toBe(failure)
  // Site was at index 1, so it is spliced back between shop and blog.
  expect(state().projects.map(({ id }) => id)).toEqual(['shop', 'site', 'blog'])
  expect(archived()).toEqual([false, false])
  expect(state().view).toBe(view)
  expect(absorbPendingProjectRows([site!])).toEqual([site])
})
