import { randomUUID } from 'node:crypto'
import { existsSync, rmSync, utimesSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { describe, expect, it } from 'vitest'
import {
  normalizeScheduleAutomation,
  type Schedule,
  type ScheduleRun,
} from '../../renderer/contracts/records/automation/schedule.ts'
import { PRACTICE_AGENT_KIND } from '../agents/practiceAgent.ts'
import { createEventHub } from '../events/eventHub.ts'
import { hostForFolders, testFolder, testRepository, type TestFolder } from '../git/testRepository.ts'
import { createThreadStateStore } from '../history/threadStateStore.ts'
import { createHostSignals } from '../hostSignals.ts'
import { createCatalog } from '../store/catalog.ts'
import { openStore } from '../store/openStore.ts'
import { config, driveThread, script } from '../testing/driveThread.ts'
import { newThread } from './newThread.ts'
import { removeThreads } from './removeThreads.ts'
import type { ThreadParts } from './threadParts.ts'

const { host, call } = hostForFolders()

async function projectWith(patch: object) {
  const folder = testRepository({ a: '1' })
  const command = (body: object) =>
    host().client.post<{ project: { id: string } }>('/api/projects/command', body)
  const projectId = (await command({ kind: 'add-existing', path: folder.path })).project.id
  await command({ kind: 'update', projectId, patch })
  const addWorktree = async (branch: string) =>
    (await call('gitAddWorktree', { projectLocation: folder.location, branch, createBranch: true } as never))
      .path
  return { folder, projectId, addWorktree }
}

async function threadInWorktree(row: object = {}, cleanupScript = 'cp a ../../../cleaned') {
  const scripts = { cleanupScript, actions: [] }
  const { folder, projectId, addWorktree } = await projectWith({
    scripts,
    worktreeLocation: { mode: 'project-relative' },
  })
  const worktreePath = await addWorktree('work')
  const worktree = testFolder(worktreePath)
  worktree.write({ a: 'worked' })
  worktree.git('commit', '--quiet', '--all', '--message=work')
  const thread = await driveThread(host().client, '', {
    kind: 'create',
    title: 'Work',
    projectId,
    worktreePath,
    ...row,
  })
  const command = { kind: 'delete-worktree-group', projectId, worktreePath, threadIds: [thread.threadId] }
  return { folder, worktree, thread, remove: () => thread.post('command', command) }
}

it("creates worktrees where the project's settings say, or else where the host's settings say", async () => {
  const [shared, own] = [testFolder().path, testFolder().path]
  await host().client.post('/api/settings', { worktreeStorageMode: 'global', worktreeBasePath: shared })
  const plain = await projectWith({ name: 'Plain' })
  expect(await plain.addWorktree('x')).toBe(join(shared, basename(plain.folder.path), 'x'))

  await host().client.post('/api/settings', { worktreeStorageMode: 'project-relative' })
  expect(await plain.addWorktree('y')).toBe(join(plain.folder.path, '.quorvane', 'worktrees', 'y'))
  const special = await projectWith({ worktreeLocation: { mode: 'global', basePath: own } })
  expect(await special.addWorktree('x')).toBe(join(own, basename(special.folder.path), 'x'))
})

it('assigns a new worktree to a thread that waits for its branch, but only in the same project', async () => {
  const [own, other] = [await projectWith({}), await projectWith({})]
  const row = { kind: 'create', title: 'Own worktree', worktreeBranch: 'own' }
  const waiting = await driveThread(host().client, '', { ...row, projectId: own.projectId })
  await other.addWorktree('own')
  expect((await waiting.history()).thread.worktreePath).toBeUndefined()
  const path = await own.addWorktree('own')
  expect((await waiting.history()).thread.worktreePath).toBe(path)
})

it.each([
  ['keeps a branch with unmerged commits', () => undefined, 'work'],
  ['deletes a merged branch', (folder: TestFolder) => folder.git('merge', '--quiet', 'work'), ''],
  [
    'deletes a squash-merged branch',
    (folder: TestFolder) => {
      folder.write({ other: 'later' })
      folder.git('add', 'other')
      folder.git('commit', '--quiet', '--message=later')
      folder.git('merge', '--quiet', '--squash', 'work')
      folder.git('commit', '--quiet', '--message=squashed')
    },
    '',
  ],
  [
    'deletes a pushed branch',
    (folder: TestFolder) => folder.git('update-ref', 'refs/remotes/origin/work', 'work'),
    '',
  ],
])('runs the cleanup script, deletes the worktree, and %s', async (_name, prepare, branchLeft) => {
  const { folder, worktree, thread, remove } = await threadInWorktree()
  worktree.write({ a: 'worked more' })
  worktree.git('commit', '--quiet', '--all', '--message=more work')
  prepare(folder)
  await remove()
  expect(folder.read('cleaned')).toBe('worked more')
  expect(existsSync(worktree.path)).toBe(false)
  expect(folder.git('branch', '--list', 'work').trim()).toBe(branchLeft)
  await expect(thread.history()).rejects.toMatchObject({ status: 404 })
})

it('creates a branch for commits on a detached HEAD when their worktree is deleted', async () => {
  const { folder, worktree, remove } = await threadInWorktree()
  worktree.git('checkout', '--quiet', '--detach')
  worktree.write({ a: 'worked without a branch' })
  worktree.git('commit', '--quiet', '--all', '--message=loose')
  await remove()
  expect(existsSync(worktree.path)).toBe(false)
  const branch = folder.git('branch', '--list', '--format=%(refname:short)', 'detached-*').trim()
  expect(folder.git('show', `${branch}:a`)).toBe('worked without a branch')
})

describe('a worktree that several projects can share', () => {
  async function sharedWorktree() {
    const { client } = host()
    const repository = testRepository({ 'a/file': '1', 'b/file': '1' })
    const addProject = async (path: string) => {
      const command = { kind: 'add-existing', path }
      return (await client.post<{ project: { id: string } }>('/api/projects/command', command)).project.id
    }
    const projectId = await addProject(join(repository.path, 'a'))
    const { location } = testFolder(join(repository.path, 'a'))
    const payload = { projectLocation: location, branch: 'work', createBranch: true }
    const worktreePath = (await call('gitAddWorktree', payload as never)).path
    const other = join(dirname(worktreePath), 'b')
    const addThread = (place: { projectId: string; worktreePath: string }) =>
      driveThread(client, '', { kind: 'create', title: 'Work', ...place })
    const thread = await addThread({ projectId, worktreePath })
    const addNeighbour = async () =>
      addThread({ projectId: await addProject(join(repository.path, 'b')), worktreePath: other })
    const group = { projectId, worktreePath, threadIds: [thread.threadId] }
    return { location, other, thread, group, addProject, addNeighbour }
  }

  it.each([
    ['a thread of another project works in it', 'thread'],
    ['one of its folders is open as a project', 'project'],
  ])("can't be deleted while %s", async (_name, kind) => {
    const { location, other, thread, group, addProject, addNeighbour } = await sharedWorktree()
    await (kind === 'thread' ? addNeighbour() : addProject(other))
    const refusal = { status: 409, code: 'worktree_shared' }
    await expect(thread.post('command', { kind: 'delete-worktree-group', ...group })).rejects.toMatchObject(
      refusal,
    )
    const removal = { path: group.worktreePath, force: true, deleteBranch: false }
    await expect(call('gitRemoveWorktree', { projectLocation: location, ...removal })).rejects.toMatchObject(
      refusal,
    )
    expect(existsSync(join(other, 'file'))).toBe(true)
    await thread.history()
  })

  it('is deleted together with the threads of all its projects', async () => {
    const { other, thread, addNeighbour } = await sharedWorktree()
    const threadIds = [thread.threadId, (await addNeighbour()).threadId]
    await thread.post('command', {
      kind: 'remove-threads',
      threadIds,
      action: 'delete',
      removeOwnedWorktrees: true,
    })
    expect(existsSync(other)).toBe(false)
  })
})

it('deletes a worktree together with its threads only if the host has created it', async () => {
  const { folder, projectId } = await projectWith({})
  const worktreeRoot = testFolder().path
  const addWorktree = async (branch: string) => {
    const options = { projectLocation: folder.location, branch, createBranch: true, worktreeRoot }
    return (await call('gitAddWorktree', options)).path
  }
  const byHand = join(testFolder().path, 'hotfix')
  folder.git('worktree', 'add', '--quiet', '-b', 'hotfix', byHand)
  const gitDirOf = (path: string) => testFolder(path).git('rev-parse', '--absolute-git-dir').trim()
  // Earlier versions of the host left no mark, and the user may check out one of their branches again.
  const [earlier, again] = [await addWorktree('earlier'), await addWorktree('again')]
  for (const path of [earlier, again]) rmSync(join(gitDirOf(path), 'quorvane'))
  utimesSync(join(gitDirOf(again), 'commondir'), new Date(), new Date(Date.now() + 60_000))
  const paths = [await addWorktree('work'), earlier, again, byHand]
  const threads = await Promise.all(
    paths.map((worktreePath) =>
      driveThread(host().client, '', { kind: 'create', title: 'Work', projectId, worktreePath }),
    ),
  )
  const { worktrees } = await call('gitListWorktrees', { projectLocation: folder.location })
  expect(paths.map((path) => worktrees.find((worktree) => worktree.path === path)?.isOwn)).toEqual([
    true,
    true,
    false,
    false,
  ])
  const threadIds = threads.map(({ threadId }) => threadId)
  const group = { kind: 'delete-worktree-group', projectId, worktreePath: byHand, threadIds: [threadIds[3]] }
  const refused = threads[3]!.post('command', { ...group, unlessOfUser: true })
  await expect(refused).rejects.toMatchObject({ code: 'worktree_of_user' })
  await threads[0]!.post('command', {
    kind: 'remove-threads',
    threadIds,
    action: 'delete',
    removeOwnedWorktrees: true,
  })
  expect(paths.map((path) => existsSync(path))).toEqual([false, false, true, true])
})

it("reports an error and keeps the thread if its worktree can't be deleted", async () => {
  const { worktree, thread, remove } = await threadInWorktree()
  worktree.write({ '.git': 'damaged' })
  await expect(remove()).rejects.toMatchObject({ code: 'copy_failed' })
  expect((await thread.history()).thread.worktreePath).toBe(worktree.path)
})

/** Uploads a file like a composer does before it sends the message. */
async function uploadFile(): Promise<string> {
  const { address, client } = host()
  const query = new URLSearchParams({ threadId: `draft-${randomUUID()}`, name: 'note.txt' })
  const headers = { authorization: `Bearer ${client.accessToken}` }
  const answer = await fetch(`${address}/api/files/attachment?${query}`, {
    method: 'POST',
    headers,
    body: 'x',
  })
  return ((await answer.json()) as { path: string }).path
}

it('rejects a message to a thread whose worktree is being deleted', async () => {
  const waits = 'touch ../../../begun; until test -e ../../../refused; do sleep 0.1; done'
  const { folder, thread, remove } = await threadInWorktree({}, waits)
  const removed = remove()
  await expect.poll(() => folder.read('begun')).toBe('')
  const sent = thread.restart({ kind: 'start', prompt: 'Bake' })
  await expect(sent).rejects.toMatchObject({ code: 'worktree_leaving' })
  folder.write({ refused: '' })
  await removed
})

it('ends a scheduled run as "thread-exited", not as failed, when its worktree is deleted', async () => {
  const { folder, thread, remove } = await threadInWorktree(
    {},
    'until test -e ../../../ended; do sleep 0.1; done',
  )
  const { client } = host()
  const task = {
    name: 'Look again',
    prompt: script({ silence: true }),
    agentKind: PRACTICE_AGENT_KIND,
    projectId: null,
    config,
    recurrence: { kind: 'once', runAt: '2100-01-01T00:00:00.000Z' },
    automation: normalizeScheduleAutomation({
      mode: { kind: 'heartbeat', targetThreadId: thread.threadId },
    }),
    enabled: true,
  }
  const { schedule } = await client.post<{ schedule: Schedule }>('/api/schedules/command', {
    kind: 'create',
    task,
  })
  await client.post('/api/schedules/command', { kind: 'run', id: schedule.id })
  await thread.until('working')
  const removed = remove()
  const last = async () =>
    (await client.get<{ runs: ScheduleRun[] }>(`/api/schedules/runs?id=${schedule.id}`)).runs[0]
  await expect.poll(async () => (await last())?.result?.stopReason).toBe('thread-exited')
  folder.write({ ended: '' })
  await removed
})

it('deletes attached files together with the last thread that uses them', async () => {
  const { client } = host()
  const path = await uploadFile()
  const folder = dirname(dirname(path))
  const thread = await driveThread(client, 'Read this', { segments: [{ kind: 'attachment', path }] })
  await thread.until('finished')
  const fork = await driveThread(client, '', {
    kind: 'fork',
    sourceThreadId: thread.threadId,
    title: 'Copy',
  })

  await thread.post('command', { kind: 'delete' })
  await fork.history()
  expect(existsSync(path)).toBe(true)
  await fork.post('command', { kind: 'delete' })
  await expect.poll(() => existsSync(folder)).toBe(false)
})

it("forks a thread into the project's folder if its worktree was deleted", async () => {
  const { projectId, addWorktree } = await projectWith({})
  const worktreePath = await addWorktree('short')
  const thread = await driveThread(host().client, 'Hello', { projectId, worktreePath })
  await thread.until('finished')
  const fork = async () => {
    const command = { kind: 'fork', sourceThreadId: thread.threadId, title: 'Copy' }
    return (await (await driveThread(host().client, '', command)).history()).thread.worktreePath
  }
  expect(await fork()).toBe(worktreePath)
  rmSync(worktreePath, { recursive: true })
  expect(await fork()).toBeUndefined()
})

it('deletes the files of queued messages together with their thread', async () => {
  const { client } = host()
  const path = await uploadFile()
  const { threadId, until, post } = await driveThread(client, 'slow 600')
  await until('working')
  const segments = [{ kind: 'attachment' as const, path }]
  await client.call('queueThreadFollowUp', { threadId, prompt: 'Then this', segments, config })
  await post('command', { kind: 'delete' })
  await expect.poll(() => existsSync(path)).toBe(false)
})

it('stops the side chat of a thread that is archived', async () => {
  const { client } = host()
  const parent = await driveThread(client, 'Hello')
  await parent.until('finished')
  const chat = await driveThread(client, 'slow 600', { parentThreadId: parent.threadId })
  await chat.until('working')
  await parent.post('command', { kind: 'archive' })
  await chat.until('inactive')
})

it('keeps the done mark of a thread whose agent was waiting for an approval', async () => {
  const thread = await driveThread(host().client, script({ ask: 'May I?' }))
  await thread.until('needs_approval')
  await thread.post('command', { kind: 'set-done', done: true })
  await thread.until('inactive')
  expect((await thread.history()).thread).toMatchObject({ done: true, status: 'inactive' })
})

it.each([
  ['archive a thread', { kind: 'archive' }],
  ['mark a thread as done', { kind: 'set-done', done: true }],
  ['archive several threads', { kind: 'remove-threads', action: 'archive' }],
  ['delete a thread', { kind: 'delete' }],
])("refuses to %s if the client doesn't know that an agent is working", async (_name, command) => {
  const { threadId, until, post, history } = await driveThread(host().client, 'slow 600')
  await until('working')
  const putAway = (terms: object) => post('command', { ...command, threadIds: [threadId], ...terms })
  await expect(putAway({ unlessAtWork: true })).rejects.toMatchObject({ code: 'agent_at_work' })
  await expect(putAway({ unlessOthersWork: ['other'] })).rejects.toMatchObject({ code: 'agent_at_work' })
  expect((await history()).thread).toMatchObject({ status: 'working', archived: false, done: false })
  await expect(post('close', { unlessAtWork: true })).rejects.toMatchObject({ code: 'agent_at_work' })
  await putAway({})
  const status = () =>
    history().then(
      ({ thread }) => thread.status,
      () => 'inactive',
    )
  await expect.poll(status).toBe('inactive')
})

it('keeps a thread that gets a message while it is being deleted with many others', async () => {
  const store = openStore(':memory:')
  const [catalog, events, signals] = [createCatalog(store), createEventHub(), createHostSignals()]
  const ids = Array.from({ length: 50 }, (_, index) => `thread-${index}`)
  for (const id of ids)
    catalog.saveThread(newThread({ id, projectId: 'p', title: id, agentKind: 'any', config }, {}))
  const parts = {
    host: { store, catalog, events, signals },
    feed: { flush: () => undefined },
    threads: { whileDeletingWorktrees: (_paths: unknown, work: () => unknown) => work() },
  } as unknown as ThreadParts
  const { epoch } = events
  signals.onThreadRemoved(() =>
    createThreadStateStore(store).write('thread-49', { writtenAt: { epoch, seq: 2 } }),
  )
  const command = { kind: 'remove-threads', threadId: '', threadIds: ids, action: 'delete' } as const
  const removal = removeThreads(parts, { ...command, asSeen: { epoch, seq: 1 } }, (write) => write())
  await expect(removal).rejects.toThrow(/in the meantime/)
  expect(catalog.thread('thread-49')).toBeDefined()
})
