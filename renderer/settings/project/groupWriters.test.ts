/*
 * Tests the group writers against the real stores, with one project that exists on three machines:
 * this one, an online laptop and an offline attic. Each test calls a writer with the local
 * project's id and then reads a field of all three copies, in the order in which they were added.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { Project } from '../../contracts/records/projects/project.ts'
import { toast } from '../../frame/toast/toast.ts'
import { createManualProjectGroup } from '../../projects/groups/groupOverrides.ts'
import { useProjectGroupStore } from '../../projects/groups/useProjectGroupStore.ts'
import { remoteServers } from '../../remote/servers/state.ts'
import { useAppStore } from '../../state/app/store.ts'
import { testProject } from '../../state/app/testStore.ts'
import {
  changeGroupProjectAction,
  removeGroupProjectAction,
  setGroupProjectIcon,
  setGroupProjectName,
  setGroupWorktreeCopyPatterns,
} from './groupWriters.ts'

const action = { id: 'test', name: 'Test', command: 'npm test' }
const copyOn = (machine: string, fields: Partial<Project> = {}) =>
  testProject(machine, { name: 'shop', remoteServerId: machine, ...fields })

beforeEach(() => {
  // The copies differ on purpose: only the local one has an action, the laptop has scripts without
  // a list of actions, and the attic has no scripts at all.
  const projects = [
    testProject('here', { name: 'shop', scripts: { actions: [action], setupScript: 'make' } }),
    copyOn('laptop', { scripts: { setupScript: 'npm ci' } }),
    copyOn('attic'),
  ]
  useAppStore.setState({ projects })
  remoteServers.setState({ runtime: { laptop: { status: 'online' }, attic: { status: 'offline' } } as never })
  // Joins the three copies in a manual group, through which the writers find the other two.
  useProjectGroupStore.setState(createManualProjectGroup({ manualGroups: {} }, projects))
})
afterEach(() => void vi.restoreAllMocks())

const ofEach = (field: keyof Project) => useAppStore.getState().projects.map((project) => project[field])

// Both writes skip the attic with the same names and within the quiet period, so only the first
// one warns. The last warning is module state that isn't reset between tests, so a test that
// warned just before this one would change the count.
it('changes a project on all online machines, and warns only once about an offline one', () => {
  const warning = vi.spyOn(toast, 'warning')
  setGroupProjectName('here', 'sto')
  setGroupProjectName('here', 'store')
  expect(ofEach('name')).toEqual(['store', 'store', 'shop'])
  expect(warning).toHaveBeenCalledExactlyOnceWith(expect.stringContaining('attic'))
})

it('changes a project action only on the machines that have it', () => {
  changeGroupProjectAction('here', { kind: 'update', actionId: 'test', patch: { name: 'Check' } })
  setGroupWorktreeCopyPatterns('here', ['.env'])
  // Leaves out the attic, which no write reached. The laptop gains an empty list of actions,
  // because the update starts from an empty list where there is none.
  expect(ofEach('scripts').slice(0, 2)).toEqual([
    { actions: [{ ...action, name: 'Check' }], setupScript: 'make', worktreeCopyPatterns: ['.env'] },
    { actions: [], setupScript: 'npm ci', worktreeCopyPatterns: ['.env'] },
  ])
})

it('restores a removed project action only on the machine that had it', () => {
  const before = ofEach('scripts')
  const restore = removeGroupProjectAction('here', 'test')
  expect(ofEach('scripts')[0]).toMatchObject({ actions: [] })
  restore()
  expect(ofEach('scripts')[0]).toEqual(before[0])
  // The laptop never had the action, so restoring must not add it there.
  expect(ofEach('scripts')[1]).toMatchObject({ actions: [] })
})

it("sets a project's icon on all online machines, but an image file only on this machine", () => {
  setGroupProjectIcon('here', 'lucide:bug')
  setGroupProjectIcon('here', 'file:logo.png')
  // The first call reaches both online machines. The second changes only the local copy, so the
  // laptop keeps the first icon.
  expect(ofEach('icon')).toEqual(['file:logo.png', 'lucide:bug', undefined])
})
