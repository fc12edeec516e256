/*
 * Checks the project actions through a complete test store, and the merge functions by calling
 * them directly. Each store is created with the state that the test needs, and some tests replace
 * parts of its environment, such as the path case rule or the draft storage. The assertions cover
 * returned values and the state left behind, including the threads and the view, which change
 * together with the project list.
 */
import { describe, expect, it } from 'vitest'
import { createTestStore, testProject, testThread } from '../app/testStore.ts'
import { dedupeProjectsByLocation, mergeProjectRecords } from './mergeProjects.ts'

/**
 * `as const` keeps `kind` as the literal 'posix' instead of widening it to string.
 */
const folder = (path: string) => ({ kind: 'posix', path }) as const

describe('adding a folder', () => {
  it('puts a new project first, named after its folder', async () => {
    const store = await createTestStore({ projects: [testProject('old')] })
    // The trailing slash leaves an empty last segment, which must be skipped to get `shop`. The
    // name of two spaces is trimmed to nothing and so counts as not given.
    const { project, created } = store.getState().addProjectWithResult(folder('/home/me/shop/'), '  ')
    expect(created).toBe(true)
    expect(project.name).toBe('shop')
    expect(store.getState().projects.map(({ id }) => id)).toEqual([project.id, 'old'])
  })

  it('returns the project that already uses the folder, and renames it if a name is given', async () => {
    const held = testProject('held', { icon: 'star' })
    const store = await createTestStore({ projects: [testProject('first'), held] })
    const { addProjectWithResult } = store.getState()
    // Without a name or workspace there is nothing to apply, so the project comes back as it was.
    expect(addProjectWithResult(held.location)).toEqual({ project: held, created: false })
    expect(addProjectWithResult(held.location, ' Shop ', 'w1').project).toEqual({
      ...held,
      name: 'Shop',
      workspaceId: 'w1',
    })
    // The renamed project keeps its second place, unlike a new one, which would go to the front.
    expect(store.getState().projects.map(({ name }) => name)).toEqual(['first', 'Shop'])
  })

  // The two paths differ only in case. If case is ignored, both give the key for `/code/shop` and
  // one project remains. Otherwise a second one is added.
  it.each([
    ['a Mac', true, 1],
    ['Linux', false, 2],
  ])('compares paths with the case sensitivity of %s', async (_name, caseInsensitivePosix, count) => {
    const projects = [testProject('p1', { location: folder('/Code/Shop') })]
    const store = await createTestStore({ projects }, { pathCaseOptions: () => ({ caseInsensitivePosix }) })
    store.getState().addProject(folder('/code/shop'))
    expect(store.getState().projects).toHaveLength(count)
  })

  it("creates a separate project for the user's home folder beside the home project", async () => {
    const store = await createTestStore()
    store.getState().ensureHomeProject(folder('/home/me'))
    // The home project's key is built from its id rather than its path, so the same path is still
    // free for a normal project.
    expect(store.getState().addProjectWithResult(folder('/home/me')).created).toBe(true)
  })

  it('refuses to move a project into the folder of another', async () => {
    const store = await createTestStore({ projects: [testProject('p1'), testProject('p2')] })
    expect(() => store.getState().updateProjectLocation('p1', folder('/code/p2'))).toThrow()
    // The conflict is checked before anything is written, so the failed move leaves the project as
    // it was.
    expect(store.getState().projects[0]).toEqual(testProject('p1'))
  })
})

describe('deleting a project', () => {
  // `mine` relies on the default project of `testThread`, which these tests expect to be `p1`.
  const threads = [testThread('mine'), testThread('other', { projectId: 'p2' })]

  it('also removes its threads, drafts and panes', async () => {
    const removed: string[] = []
    const store = await createTestStore(
      {
        projects: [testProject('p1'), testProject('p2')],
        threads,
        view: { kind: 'thread', panes: ['mine', 'draft:p1#x', 'other'] },
        lastDraftProjectId: 'p1',
        draftContents: { p1: { segments: [], attachments: [] } },
        pendingThreadLaunches: { mine: 'go', other: 'go' },
      },
      {
        // Records only the removals, as kind and id. The other functions do nothing, since the
        // test doesn't examine them.
        composerDrafts: () => ({
          load: () => ({}),
          save: () => undefined,
          refresh: () => undefined,
          catchUp: () => false,
          remove: (kind, id) => removed.push(`${kind} ${id}`),
        }),
      },
    )
    store.getState().deleteProject('p1')
    expect(store.getState()).toMatchObject({
      projects: [{ id: 'p2' }],
      threads: [{ id: 'other' }],
      view: { kind: 'thread', panes: ['other'] },
      lastDraftProjectId: null,
      draftContents: {},
      pendingThreadLaunches: { other: 'go' },
    })
    // The drafts of the threads go first, then those of the project itself. The thread `other`
    // must not appear here.
    expect(removed).toEqual(['thread mine', 'project p1'])
  })

  it('keeps the threads of an unlisted project unless the caller asks to remove them', async () => {
    // No projects are given, so `p1` has a thread but isn't in the list. The first call therefore
    // returns early, and only the second cleans up.
    const store = await createTestStore({ threads })
    store.getState().deleteProject('p1')
    expect(store.getState().threads).toHaveLength(2)
    store.getState().deleteProject('p1', { alreadyHidden: true })
    expect(store.getState().threads).toHaveLength(1)
  })
})

it('hides a disabled project, but keeps its threads', async () => {
  const store = await createTestStore({
    projects: [testProject('p1')],
    threads: [testThread('t1')],
    view: { kind: 'draft', projectId: 'p1' },
  })
  store.getState().setProjectDisabled('p1', true)
  // The open draft belongs to the disabled project, so the view falls back to home.
  expect(store.getState()).toMatchObject({ view: { kind: 'home' }, threads: [{ id: 't1' }] })
  store.getState().setProjectDisabled('p1', false)
  // Enabling removes the field again. A stored `disabled: false` would fail this comparison.
  expect(store.getState().projects).toEqual([testProject('p1')])
})

it('moves all projects without a workspace into a given workspace, except the home project', async () => {
  const store = await createTestStore({
    projects: [testProject('p1'), testProject('p2', { workspaceId: 'w2' })],
  })
  store.getState().ensureHomeProject(folder('/home/me'))
  store.getState().refileProjects(undefined, 'w1')
  // The home project was added last and so stands first. It has no workspace either, but stays out
  // of `w1`.
  expect(store.getState().projects.map(({ workspaceId }) => workspaceId)).toEqual([undefined, 'w1', 'w2'])
})

it('merges two projects with the same folder without losing settings', () => {
  const survivor = testProject('a', {
    scripts: { actions: [{ id: 'test', command: 'npm test' }] },
    mcpServers: [{ id: 's', name: 'Search' }],
    pluginOverrides: { x: true },
  })
  const absorbed = testProject('b', {
    icon: 'star',
    scripts: { actions: [{ id: 'test', command: 'old' }, { id: 'lint' }], setupScript: 'npm ci' },
    mcpServers: [
      { id: 's', name: 'Docs' },
      { id: 'other', name: 'search' },
    ],
    pluginOverrides: { x: false, y: false },
    searchSettings: { exclude: { dist: true } },
  })
  // The action `test` exists in both, so the survivor's command stays and only `lint` is added.
  // The server `search` is dropped because names are compared without case. `Docs` has a new name
  // but a used id, so it gets another id.
  expect(mergeProjectRecords(survivor, absorbed)).toEqual({
    ...survivor,
    icon: 'star',
    scripts: { actions: [{ id: 'test', command: 'npm test' }, { id: 'lint' }], setupScript: 'npm ci' },
    mcpServers: [
      { id: 's', name: 'Search' },
      { id: 'b:s:0', name: 'Docs' },
    ],
    pluginOverrides: { x: true, y: false },
    searchSettings: { exclude: { dist: true } },
  })
})

it('keeps projects with the same path on two machines separate', () => {
  const location = folder('/code/shop')
  const projects = [
    testProject('here', { location }),
    testProject('there', { location: { ...location, remoteServerId: 'desk' }, remoteServerId: 'desk' }),
  ]
  // `toBe` checks for the same array, which is returned only if no two keys matched. The keys
  // differ in their machine part: empty for one, `desk` for the other.
  expect(dedupeProjectsByLocation(projects, { caseInsensitivePosix: false }).projects).toBe(projects)
})
