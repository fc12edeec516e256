import { expect, it } from 'vitest'
import { hostForFolders, testFolder, type TestFolder } from './testRepository.ts'

const { call } = hostForFolders()

function commitAs(name: string, folder: TestFolder, file: string): void {
  folder.write({ [file]: name })
  folder.git('add', '--all')
  const identity = ['-c', `user.name=${name}`, '-c', `user.email=${name}@example.com`]
  folder.git(...identity, 'commit', '--quiet', `--message=${file}`)
}

function clone({ path }: TestFolder, ...options: string[]): TestFolder {
  const folder = testFolder()
  folder.git('clone', '--quiet', ...options, path, '.')
  return folder
}

/**
 * Creates a project, the user's fork of it, and Ada's. She has a commit on `main`, and one on `patch`, which is pull
 * request 12. `mine` is a clone of the project that also has her remote.
 */
function world() {
  const first = testFolder()
  first.git('init', '--quiet', '--initial-branch=main')
  commitAs('grace', first, 'a')
  const project = clone(first, '--bare')
  const fork = clone(first, '--bare')
  first.git('branch', 'patch')
  commitAs('ada', first, 'on-main')
  first.git('switch', '--quiet', 'patch')
  commitAs('ada', first, 'on-patch')
  const ada = clone(first, '--bare')
  project.git('fetch', '--quiet', ada.path, 'patch:refs/pull/12/head')
  const mine = clone(project)
  addRemote(mine, 'ada', ada)
  mine.git('remote', 'set-head', 'ada', 'patch')
  return { project, fork, ada, mine }
}
type World = ReturnType<typeof world>

function addRemote(mine: TestFolder, name: string, { path }: TestFolder): void {
  mine.git('remote', 'add', name, path)
  mine.git('fetch', '--quiet', name)
}

/** Makes `mine` a clone of the user's fork. The project's own remote gets another name. */
function workInFork({ mine, fork }: World, name: string): void {
  mine.git('remote', 'rename', 'origin', name)
  addRemote(mine, 'origin', fork)
  mine.git('remote', 'set-head', 'origin', 'main')
  mine.git('branch', '--quiet', '--set-upstream-to=origin/main', 'main')
}

/** Adds a commit to the project's branch `next`, which the user's fork lacks. */
function continueProject({ project, mine }: World, remote: string): void {
  const grace = clone(project)
  commitAs('grace', grace, 'c')
  grace.git('push', '--quiet', 'origin', 'main:next')
  mine.git('fetch', '--quiet', remote)
}

/** Syncs the current branch. Returns which branches that has changed, or the host's advice. */
async function sync({ project, fork, ada, mine }: World): Promise<string> {
  const list = () =>
    Object.entries({ project, fork, ada }).flatMap(([name, { git }]) =>
      git('for-each-ref', `--format=${name}/%(refname:short) %(objectname)`, 'refs/heads').split('\n'),
    )
  const before = list()
  try {
    await call('gitSync', { projectLocation: mine.location })
  } catch (error) {
    expect(error).toMatchObject({ code: 'contributors_branch' })
    expect(list()).toEqual(before)
    return (error as Error).message.replace(/^.*? Run /, '')
  }
  const changed = list().filter((line) => !before.includes(line))
  return changed.map((line) => line.split(' ', 1)[0]).join()
}

const publish = 'git push -u origin review in a terminal to publish it on origin.'
const review = (...options: string[]) => ['switch', '--quiet', '--create', 'review', ...options]

/** Checks out a branch in `mine`. */
type CheckOut = (world: World) => unknown

it.each<[string, CheckOut, string]>([
  ["the user's own branch", ({ mine }) => mine.git(...review()), 'project/review'],
  ["a contributor's branch under its own name", ({ mine }) => mine.git('switch', 'patch'), 'ada/patch'],
  ["a contributor's branch", ({ mine }) => mine.git(...review('ada/patch')), publish],
  ["a contributor's main branch", ({ mine }) => mine.git(...review('ada/main')), publish],
  [
    "a contributor's branch, although the user pushes everything to origin",
    ({ mine }) => {
      mine.git('config', 'remote.pushDefault', 'origin')
      mine.git(...review('ada/patch'))
    },
    publish,
  ],
  [
    "a contributor's branch that follows a URL, although the user pushes everything to origin",
    ({ mine }) => {
      mine.git('config', 'remote.pushDefault', 'origin')
      mine.git(...review('--no-track', 'ada/patch'))
      mine.git('config', 'branch.review.remote', 'https://example.com/ada')
      mine.git('config', 'branch.review.merge', 'refs/heads/patch')
    },
    publish,
  ],
  [
    "the project's main branch if the user pushes everything to the URL of their fork",
    ({ mine, fork }) => mine.git('config', 'remote.pushDefault', fork.path),
    'fork/main',
  ],
  [
    "a contributor's branch if the project has another one with its name",
    ({ mine }) => {
      mine.git('config', 'remote.pushDefault', 'origin')
      mine.git('push', '--quiet', 'origin', 'main:patch')
      mine.git('switch', '--quiet', '--create', 'patch', 'ada/patch')
    },
    publish.replace('review', 'patch'),
  ],
  [
    "a contributor's branch whose name is a shell command",
    ({ mine }) => {
      mine.git('config', 'remote.pushDefault', 'origin')
      mine.git('push', '--quiet', 'ada', 'ada/patch:refs/heads/fix;$(id)')
      mine.git('switch', '--quiet', 'fix;$(id)')
    },
    publish.replace('review', "'fix;$(id)'"),
  ],
  [
    "the user's own branch after a contributor's",
    ({ mine }) => mine.git(...review('--no-track', 'ada/patch')),
    'project/review',
  ],
  [
    'a pull request that gh has checked out',
    ({ mine }) => {
      mine.git('fetch', '--quiet', 'origin', 'pull/12/head:review')
      mine.git('config', 'branch.review.remote', 'origin')
      mine.git('config', 'branch.review.merge', 'refs/pull/12/head')
      mine.git('switch', '--quiet', 'review')
    },
    publish,
  ],
  [
    "a contributor's branch that the user has published",
    ({ mine }) => {
      mine.git(...review('ada/patch'))
      mine.git('push', '--quiet', '--set-upstream', 'origin', 'review')
    },
    'project/review',
  ],
  [
    "a branch from the original of the user's fork",
    (world) => {
      workInFork(world, 'upstream')
      continueProject(world, 'upstream')
      world.mine.git(...review('upstream/next'))
    },
    'fork/review',
  ],
  [
    "a branch from the original of the user's fork, which they have chosen in gh",
    (world) => {
      workInFork(world, 'source')
      continueProject(world, 'source')
      world.mine.git('config', 'remote.source.gh-resolved', 'base')
      world.mine.git(...review('source/next'))
    },
    'fork/review',
  ],
])('decides where a sync pushes %s', async (_name, checkOut, outcome) => {
  const made = world()
  checkOut(made)
  commitAs('test', made.mine, 'own')
  expect(await sync(made)).toBe(outcome)
})

it.each<[string, CheckOut, string]>([
  ["doesn't publish a contributor's branch", ({ mine }) => mine.git(...review('ada/patch')), ''],
  [
    "brings the user's fork up to date with the original",
    (world) => {
      workInFork(world, 'source')
      world.mine.git('branch', '--quiet', '--set-upstream-to=source/main')
      world.mine.git('config', 'remote.pushDefault', 'origin')
      const grace = clone(world.project)
      commitAs('grace', grace, 'c')
      grace.git('push', '--quiet')
    },
    'fork/main',
  ],
])('without own commits, a sync %s', async (_name, checkOut, outcome) => {
  const made = world()
  checkOut(made)
  expect(await sync(made)).toBe(outcome)
})
