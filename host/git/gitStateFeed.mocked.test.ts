import { renameSync } from 'node:fs'
import { join } from 'node:path'
import { beforeAll, expect, it, vi } from 'vitest'
import {
  applyGitStateDelta,
  EMPTY_GIT_STATE_SNAPSHOT,
  GitStateDeltaSchema,
  GitStateSnapshotSchema,
  type GitStateSnapshot,
} from '../../renderer/contracts/wire/gitStateDelta.ts'
import type { TestSocket } from '../testing/testClient.ts'
import { git } from './git.ts'
import { hostForFolders, testFolder, testRepository, type TestFolder } from './testRepository.ts'

vi.mock('./git.ts', { spy: true })

const { host, call } = hostForFolders()
let socket: TestSocket
beforeAll(async () => {
  socket = await host().client.connect()
})

/** Returns the state of a client that has applied every event. */
function seenState(): GitStateSnapshot {
  const patches = socket.frames.flatMap((frame) => {
    const event = frame.type === 'event' ? (frame.event as { type: string; patch?: unknown }) : undefined
    return event?.type === 'remote-git-state' ? [GitStateDeltaSchema.parse(event.patch)] : []
  })
  return patches.reduce(applyGitStateDelta, EMPTY_GIT_STATE_SNAPSHOT)
}
const seen = (test: (state: GitStateSnapshot) => unknown) => socket.next(() => Boolean(test(seenState())))

async function watchProject({ path, location: projectLocation }: TestFolder) {
  const { project } = await host().client.post<{ project: { id: string } }>('/api/projects/command', {
    kind: 'add-existing',
    path,
  })
  const projectId = project.id
  await call('gitWatchProject', { projectId, projectLocation })
  await seen(({ targets }) => targets[projectId]?.status)
  return { projectId, projectLocation }
}

it('sends Git changes in watched projects and worktrees until the last client stops watching', async () => {
  const folder = testRepository({ a: '1\n', '.gitignore': 'ignored' })
  const { projectId, projectLocation } = await watchProject(folder)
  await seen(({ projects }) => projects[projectId]?.branches)

  folder.write({ 'some/new/folder/file': 'x\n' })
  await seen(({ targets }) => targets[projectId]?.status?.unstaged[0]?.path === 'some/new/folder/file')
  folder.git('add', '--all')
  await seen(({ targets }) => targets[projectId]?.status?.staged.length === 1)
  folder.git('commit', '--quiet', '--message=outside')
  await seen(({ targets }) => targets[projectId]?.status?.staged.length === 0)
  folder.git('branch', 'other')
  await seen(({ projects }) => projects[projectId]?.branches?.branches.some(({ name }) => name === 'other'))

  const worktreeRoot = testFolder().path
  const { path } = await call('gitAddWorktree', {
    projectLocation,
    branch: 'wt',
    createBranch: true,
    worktreeRoot,
  })
  await call('gitWatchWorktrees', { projectId, worktreePaths: [path] })
  testFolder(path).write({ b: '1\n' })
  const inWorktree = (state: GitStateSnapshot) =>
    Object.values(state.targets).find(({ ref }) => ref.worktreePath === path)
  await seen((state) => inWorktree(state)?.status?.unstaged.length === 1)

  const readSnapshot = async () => {
    const { gitState } = await host().client.get<{ gitState: unknown }>('/api/snapshot?threadLimit=100')
    return GitStateSnapshotSchema.parse(gitState)
  }
  // The last event for the new branch may arrive a moment later.
  await vi.waitFor(async () => expect(await readSnapshot()).toEqual(seenState()))

  // After a reload, the new page starts to watch before the old one stops.
  await call('gitWatchProject', { projectId, projectLocation })
  // If a second tab requests no worktrees, the host must still watch the first tab's worktree.
  await call('gitWatchWorktrees', { projectId, worktreePaths: [] })
  testFolder(path).write({ c: '1\n' })
  await seen((state) => inWorktree(state)?.status?.unstaged.length === 2)
  await call('gitUnwatchProject', { projectId })
  folder.write({ a: '2\n' })
  await seen(({ targets }) => targets[projectId]?.status?.totalInsertions === 1)
  await call('gitUnwatchProject', { projectId })
  const { frames } = socket
  const count = frames.length
  folder.write({ a: '3\n' })
  await new Promise((resolve) => setTimeout(resolve, 700))
  expect(frames.length).toBe(count)
})

it('caches the status of a watched project, but never returns an outdated one', async () => {
  const folder = testRepository({ a: '1\n' })
  const { projectId, projectLocation } = await watchProject(folder)
  const readSnapshot = async () => {
    vi.mocked(git).mockClear()
    const { status } = await call('gitProjectSnapshot', { projectLocation, includeGhCheck: false })
    return { ...status, commands: vi.mocked(git).mock.calls.length }
  }
  // Wait until the status is cached. If the file watcher has only just started, the host reads the status
  // again.
  await expect.poll(readSnapshot).toMatchObject({ commands: 0, unstaged: [] })
  folder.write({ a: '2\n' })
  await seen(({ targets }) => targets[projectId]?.status?.unstaged.length === 1)
  await expect.poll(readSnapshot).toMatchObject({ commands: 0, unstaged: [{ path: 'a' }] })
  await call('gitStage', { projectLocation, filePath: 'a' })
  expect(await readSnapshot()).toMatchObject({ staged: [{ path: 'a' }], unstaged: [] })
  await call('gitUnwatchProject', { projectId })
})

it('notices when a watched repository is moved away and when a new one is created there', async () => {
  const folder = testRepository({ a: '1\n' })
  const { projectId, projectLocation } = await watchProject(folder)
  renameSync(join(folder.path, '.git'), join(testFolder().path, 'away'))
  await seen(({ targets }) => targets[projectId]?.status?.isRepo === false)
  await call('gitInit', { projectLocation })
  await seen(({ targets }) => targets[projectId]?.status?.unstaged.length === 1)
  folder.git('add', '--all')
  await seen(({ targets }) => targets[projectId]?.status?.staged.length === 1)
  await call('gitUnwatchProject', { projectId })
})

it("forgets the status of a project's old folder once the project is relocated", async () => {
  const folder = testRepository({ a: '1\n' })
  const { projectId } = await watchProject(folder)
  const path = join(testFolder().path, 'moved')
  renameSync(folder.path, path)
  await seen(({ targets }) => targets[projectId]?.status?.isFolderGone)
  const readTargets = async () => {
    const { gitState } = await host().client.get<{ gitState: unknown }>('/api/snapshot?threadLimit=100')
    return GitStateSnapshotSchema.parse(gitState).targets
  }
  expect(await readTargets()).toHaveProperty(projectId)
  const projectLocation = await call('relocateProject', { projectId, path }).then(({ location }) => location)
  expect(await readTargets()).not.toHaveProperty(projectId)
  await call('gitWatchProject', { projectId, projectLocation })
  await seen(({ targets }) => targets[projectId]?.status?.isRepo)
  await call('gitUnwatchProject', { projectId })
})
