import { randomUUID } from 'node:crypto'
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join, relative } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { afterAll, beforeAll, beforeEach, expect, it, vi } from 'vitest'
import type { FollowUpQueue } from '../../renderer/contracts/records/threads/runtimeEvent.ts'
import type { Thread } from '../../renderer/contracts/records/threads/thread.ts'
import type { ThreadSnapshot } from '../../renderer/contracts/records/threads/threadSnapshot.ts'
import type {
  ThreadTransferAnswerTo,
  ThreadTransferStep,
} from '../../renderer/contracts/records/threads/threadTransfer.ts'
import { PRACTICE_AGENT_KIND } from '../agents/practiceAgent.ts'
import { type TestFolder, testFolder, testRepository } from '../git/testRepository.ts'
import { threadFolder } from '../files/attachments.ts'
import { readLearning } from '../memory/learningState.ts'
import { openStore } from '../store/openStore.ts'
import { config, driveThread, script } from '../testing/driveThread.ts'
import { addProject } from '../testing/startConversation.ts'
import { readConversation } from '../testing/readHistory.ts'
import { startTestHost, type TestHost } from '../testing/startTestHost.ts'
import { startHostProcess } from '../testing/startHostProcess.ts'
import { createTestClient, type TestClient } from '../testing/testClient.ts'
import { packNestedRepositories, unpackNestedRepositories } from './nestedRepositories.ts'

const home = mkdtempSync(join(tmpdir(), 'quorvane-home-'))
let source: TestHost
let destination: TestHost
let repository: TestFolder
let clone: TestFolder
let sourceProject: string
let targetProject: string

beforeAll(async () => {
  vi.stubEnv('HOME', home)
  ;[source, destination] = await Promise.all([startTestHost(), startTestHost()])
})
afterAll(async () => {
  await Promise.all([source.stop(), destination.stop()])
  rmSync(home, { recursive: true, force: true })
})
beforeEach(async () => {
  repository = testRepository({ 'a.txt': 'one', 'gone.txt': 'x', '.gitignore': 'ignored' })
  clone = testFolder()
  clone.git('clone', '--quiet', repository.path, '.')
  // The repositories of both hosts have new commits, so neither has the other's newest one.
  clone.git('-c', 'user.name=T', '-c', 'user.email=t@t', 'commit', '--quiet', '--allow-empty', '-m', 'theirs')
  repository.git('commit', '--quiet', '--allow-empty', '-m', 'ours')
  sourceProject = await addProject(source.client, repository.path)
  targetProject = await addProject(destination.client, clone.path)
})

const ask = <Step extends ThreadTransferStep>(client: TestClient, step: Step) =>
  client.post<ThreadTransferAnswerTo<Step>>('/api/thread-transfers/command', step)

async function startThread() {
  const thread = await driveThread(source.client, 'Keep this', { projectId: sourceProject })
  await thread.until('finished')
  return thread
}

type Destination = { client: TestClient; projectId: string }

/**
 * Copies the packed thread from one host to the other, as a client would. Returns the command that completes
 * the transfer.
 */
async function carry(
  threadId: string,
  change: (bytes: Buffer) => Buffer = (bytes) => bytes,
  { client, projectId }: Destination = { client: destination.client, projectId: targetProject },
) {
  const transferId = randomUUID()
  const { haves } = await ask(client, {
    kind: 'plan',
    projectId,
    repoIdentities: [],
  })
  const packed = await ask(source.client, { kind: 'export', transferId, threadId, haves })
  const { byteLength: total, sha256 } = packed
  for (let offset = 0; offset < total;) {
    const { data } = await ask(source.client, { kind: 'read', transferId, offset, length: 10_000 })
    const bytes = change(Buffer.from(data, 'base64'))
    const query = new URLSearchParams({ offset: `${offset}`, total: `${total}`, sha256 })
    const answer = await fetch(`${client.address}/api/thread-transfers/${transferId}/package?${query}`, {
      method: 'POST',
      headers: { authorization: `Bearer ${client.accessToken}` },
      body: new Uint8Array(bytes),
    })
    expect(await answer.json()).toEqual({ received: offset + bytes.length })
    offset += bytes.length
  }
  const threadIdThere = randomUUID()
  const commit = {
    kind: 'commit',
    transferId,
    threadId: threadIdThere,
    projectId,
    byteLength: total,
    sha256,
  }
  return { transferId, packed, commit: commit as Extract<ThreadTransferStep, { kind: 'commit' }> }
}

const threadsThere = async () =>
  (await destination.client.get<{ threads: Thread[] }>('/api/snapshot')).threads

it('transfers a thread with its attachments and uncommitted changes, and only once if the request is repeated', async () => {
  const thread = await startThread()
  const response = await fetch(
    `${source.address}/api/files/attachment?${new URLSearchParams({ threadId: `draft-${randomUUID()}`, name: 'note.txt' })}`,
    { method: 'POST', headers: { authorization: `Bearer ${source.client.accessToken}` }, body: 'attached' },
  )
  const { path: attached } = (await response.json()) as { path: string }
  await thread.send(`Read ${attached}`)
  await thread.until('finished')
  await thread.send('run true')
  await thread.until('needs_approval')
  await wait(20)
  await thread.answer('allow')
  await thread.until('finished')
  await thread.send(script({ wait: 60_000 }))
  await thread.until('working')
  await thread.post('interrupt')
  await thread.until('finished')
  const large = 'x'.repeat(21 * 1024 * 1024)
  repository.write({ 'a.txt': 'two', 'new/b.txt': 'new', 'large.csv': large, ignored: 'stays' })
  rmSync(join(repository.path, 'gone.txt'))
  const before = repository.git('status', '--porcelain')
  const lines = await thread.lines()
  const { threadId } = thread
  await source.client.post('/api/memory/catalog', { action: 'thread-mode', threadId, mode: 'recall' })

  const { source: described } = await ask(source.client, { kind: 'describe', threadId: thread.threadId })
  expect(described).toMatchObject({ git: { branch: 'main', changedFiles: 4 } })
  const { commit, packed } = await carry(thread.threadId)
  expect(packed.summary).toMatchObject({ git: { basisCount: 1 } })
  const answer = await ask(destination.client, commit)
  expect(answer).toMatchObject({ branch: 'main-2', branchRenamed: true, thread: { id: commit.threadId } })
  expect(await ask(destination.client, commit)).toEqual(answer)

  const there = testFolder(answer.thread.worktreePath!)
  expect([
    there.read('a.txt'),
    there.read('new/b.txt'),
    there.read('gone.txt'),
    there.read('ignored'),
  ]).toEqual(['two', 'new', undefined, undefined])
  expect(there.read('large.csv')?.length).toBe(large.length)
  expect(there.git('status', '--porcelain')).toBe(before)
  expect(there.git('log', '-1', '--format=%s')).toBe('ours\n')
  expect(clone.git('status', '--porcelain') + clone.git('for-each-ref', 'refs/quorvane')).toBe('')

  const history = await destination.client.get<ThreadSnapshot>(`/api/threads/${commit.threadId}/history`)
  const { completedTurns } = await thread.history()
  const detailsOf = (turns: typeof completedTurns) =>
    turns.map(({ waitedMs, wasStopped }) => ({ waitedMs, wasStopped }))
  expect(detailsOf(history.completedTurns)).toEqual(detailsOf(completedTurns))
  expect(completedTurns.at(-2)?.waitedMs).toBeGreaterThan(0)
  expect(completedTurns.at(-1)).toHaveProperty('wasStopped', true)
  const moved = /[^\s"]+note\.txt/.exec(JSON.stringify(history.runtimeItems))?.[0] ?? ''
  expect(moved.startsWith(destination.dataDir)).toBe(true)
  expect(readFileSync(moved, 'utf8')).toBe('attached')

  const status = { action: 'status', threadId: commit.threadId }
  const memory = await destination.client.post('/api/memory/catalog', status)
  expect(memory).toMatchObject({ result: { threadMode: 'recall' } })

  // The thread on the source host hasn't changed.
  expect(await thread.lines()).toEqual(lines)
  expect(repository.git('status', '--porcelain')).toBe(before)
  await ask(source.client, { kind: 'release', transferId: commit.transferId })
  const read = ask(source.client, { kind: 'read', transferId: commit.transferId, offset: 0, length: 1 })
  await expect(read).rejects.toMatchObject({ code: 'thread_transfer_expired' })
})

it("transfers changes outside the project's folder if the project is only a part of its repository", async () => {
  repository.write({ 'shop/own.txt': 'one' })
  repository.git('add', '--all')
  repository.git('commit', '--quiet', '--message=shop')
  sourceProject = await addProject(source.client, join(repository.path, 'shop'))
  const thread = await startThread()
  repository.write({ 'shop/own.txt': 'two', 'a.txt': 'two', 'new/b.txt': 'new' })
  const { commit } = await carry(thread.threadId)
  const { thread: moved } = await ask(destination.client, commit)
  const there = testFolder(moved.worktreePath!)
  expect(there.git('status', '--porcelain')).toBe(repository.git('status', '--porcelain'))
})

it('transfers untracked repositories inside the project, with their commits and changes', async () => {
  const thread = await startThread()
  const nested = (name: string) => {
    const path = join(repository.path, name)
    mkdirSync(path, { recursive: true })
    const folder = testFolder(path)
    folder.git('init', '--quiet', '--initial-branch=work')
    return folder
  }
  const [used, fresh] = [nested('tools/a clone'), nested('fresh')]
  used.write({ 'kept.txt': 'one', 'gone.txt': 'x' })
  used.git('add', '--all')
  used.git('-c', 'user.name=T', '-c', 'user.email=t@t', 'commit', '--quiet', '--message=theirs')
  used.git('branch', 'aside')
  rmSync(join(used.path, 'gone.txt'))
  for (const folder of [used, fresh]) folder.write({ 'kept.txt': 'two', 'new.txt': 'new' })

  const { commit } = await carry(thread.threadId)
  const { thread: moved } = await ask(destination.client, commit)
  for (const folder of [used, fresh]) {
    const there = testFolder(join(moved.worktreePath!, relative(repository.path, folder.path)))
    expect(there.git('status', '--porcelain', '--branch')).toBe(
      folder.git('status', '--porcelain', '--branch'),
    )
    expect([there.read('kept.txt'), there.read('gone.txt')]).toEqual(['two', undefined])
    const refs = ['for-each-ref', '--format=%(refname) %(objectname)']
    expect(there.git(...refs)).toBe(folder.git(...refs))
  }
})

it.each(['clone/.git', 'other/.GIT/hooks', 'clone/link/new'])(
  'refuses a nested repository in a place where it would add git settings or hooks: %s',
  async (path) => {
    const nested = testFolder(join(repository.path, 'clone'))
    mkdirSync(nested.path)
    nested.git('init', '--quiet')
    nested.write({ config: '[core]\n\tfsmonitor = ./run' })
    symlinkSync('.git', join(nested.path, 'link'))
    const ref = 'refs/quorvane/test'
    const from = mkdtempSync(join(home, 'package-'))
    const [packed] = await packNestedRepositories(repository.path, { ref, to: from })
    const { path: checkout } = testRepository({ 'a.txt': 'one' })

    await unpackNestedRepositories(checkout, [packed!], { ref, from })
    const known = readdirSync(checkout, { recursive: true })
    const unpacked = unpackNestedRepositories(checkout, [{ ...packed!, path }], { ref, from })
    await expect(unpacked).rejects.toMatchObject({ code: 'thread_transfer_invalid_package' })
    expect(readdirSync(checkout, { recursive: true })).toEqual(known)
  },
)

it('transfers queued messages, and pauses the queue until the user continues it', async () => {
  const thread = await driveThread(source.client, script({ wait: 60_000 } as never), {
    projectId: sourceProject,
  })
  await thread.until('working')
  const { threadId } = thread
  const own = join(threadFolder(source.dataDir, 'draft-a'), randomUUID())
  mkdirSync(own, { recursive: true })
  writeFileSync(join(own, 'note.txt'), 'attached')
  const segments = [{ kind: 'attachment' as const, path: join(own, 'note.txt') }]
  await source.client.call('queueThreadFollowUp', { threadId, prompt: 'Then this', segments, config })
  await thread.post('interrupt')
  await expect
    .poll(() => ask(source.client, { kind: 'describe', threadId }))
    .not.toHaveProperty('source.blocker')

  const { commit } = await carry(threadId)
  await ask(destination.client, { ...commit, agent: { kind: 'practice', config: { model: 'other' } } })
  const queue = (await destination.client.call('getThreadFollowUpQueue', {
    threadId: commit.threadId,
  })) as FollowUpQueue
  expect(queue).toMatchObject({ paused: true, items: [{ prompt: 'Then this', config: { model: 'other' } }] })
  const [moved] = queue.items[0]!.segments as typeof segments
  expect(moved!.path.startsWith(destination.dataDir)).toBe(true)
  expect(readFileSync(moved!.path, 'utf8')).toBe('attached')
})

it('transfers a message that no agent has received, which can then be sent on the other host', async () => {
  const threadId = randomUUID()
  const firstMessage = { prompt: script({ say: 'Heard' }), userMessageItemId: 'first' }
  const missing = { agentKind: 'acp-generic:none', config }
  const command = { kind: 'create', projectId: sourceProject, title: 'Bake', ...missing, firstMessage }
  await source.client.post(`/api/threads/${threadId}/command`, command, { commandId: threadId })
  await expect
    .poll(async () => JSON.stringify(await source.client.get(`/api/threads/${threadId}/history`)))
    .toContain('"isUnsent":true')

  const { commit } = await carry(threadId)
  await ask(destination.client, { ...commit, agent: { kind: PRACTICE_AGENT_KIND, config } })
  await destination.client.post('/api/threads/start', {
    threadId: commit.threadId,
    projectLocation: { kind: 'posix', path: '/' },
    agentKind: PRACTICE_AGENT_KIND,
    config,
    prompt: '',
    userMessageItemId: 'first',
  })
  await expect
    .poll(async () => (await readConversation(destination.client, commit.threadId)).at(-1))
    .toBe('agent: Heard')
})

it('leaves nothing behind when a transfer fails, is aborted or arrives damaged', async () => {
  const thread = await startThread()
  const known = (await threadsThere()).length
  // Ignore these refs, in which the host saves the files of a worktree before removing it. A failed transfer
  // may leave such a copy.
  const readRefs = () => clone.git('for-each-ref').replace(/.*refs\/quorvane\/copies\/.*\n/g, '')
  const refs = readRefs()
  const damaged = await carry(thread.threadId, (bytes) =>
    Buffer.from(bytes.map((byte, at) => (at === 700 ? byte ^ 1 : byte))),
  )
  await expect(ask(destination.client, damaged.commit)).rejects.toMatchObject({
    code: 'thread_transfer_mismatch',
  })

  // This hook leaves an incomplete worktree, as a failure in the middle of its creation would.
  const hook = join(clone.path, '.git', 'hooks', 'post-checkout')
  writeFileSync(hook, '#!/bin/sh\nrm "$(git rev-parse --git-dir)/index"\nexit 1\n', { mode: 0o755 })
  const refused = await carry(thread.threadId)
  await expect(ask(destination.client, refused.commit)).rejects.toThrow()
  rmSync(hook)

  const aborted = await carry(thread.threadId)
  await ask(destination.client, { kind: 'abort', transferId: aborted.transferId })
  await expect(ask(destination.client, aborted.commit)).rejects.toMatchObject({
    code: 'thread_transfer_expired',
  })

  expect((await threadsThere()).length).toBe(known)
  expect(readRefs()).toBe(refs)
  expect(clone.git('worktree', 'list').trim().split('\n')).toHaveLength(1)
  expect(readdirSync(join(destination.dataDir, 'transfers', 'incoming'))).toEqual([])
})

it('deletes a partly uploaded package if the client does not return within an hour', async () => {
  const { address, accessToken } = destination.client
  const query = new URLSearchParams({ offset: '0', total: '9', sha256: 'x' })
  const places = () => readdirSync(join(destination.dataDir, 'transfers', 'incoming'))
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  try {
    const answer = await fetch(`${address}/api/thread-transfers/lost/package?${query}`, {
      method: 'POST',
      headers: { authorization: `Bearer ${accessToken}` },
      body: 'some',
    })
    expect(await answer.json()).toEqual({ received: 4 })
    expect(places()).toHaveLength(1)
    vi.advanceTimersByTime(60 * 60_000)
  } finally {
    vi.useRealTimers()
  }
  await expect.poll(places).toEqual([])
})

it('deletes a package that no client has fetched within an hour', async () => {
  const { threadId } = await startThread()
  const folder = join(source.dataDir, 'transfers', 'outgoing')
  const packages = () => readdirSync(folder)
  mkdirSync(folder, { recursive: true })
  const known = packages()
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] })
  try {
    await ask(source.client, { kind: 'export', transferId: 'unwanted', threadId })
    expect(packages()).toHaveLength(known.length + 1)
    vi.advanceTimersByTime(60 * 60_000)
  } finally {
    vi.useRealTimers()
  }
  await expect.poll(packages).toEqual(known)
})

it('removes incomplete transfer plans after the host was killed', async () => {
  const incoming = join(destination.dataDir, 'transfers', 'incoming')
  for (const name of ['a', 'b']) {
    mkdirSync(join(incoming, name), { recursive: true })
    writeFileSync(join(incoming, name, 'plan.json'), '{"threadId":')
  }
  await destination.restart()
  await expect.poll(() => readdirSync(incoming)).toEqual([])
})

it('transfers a thread completely or not at all when the destination is killed', async () => {
  const thread = await startThread()
  const dataDir = mkdtempSync(join(home, 'killed-'))
  const start = () => startHostProcess(dataDir, { ...process.env, HOME: home })
  let host = await start()
  const client = await createTestClient(host.address, host.credential)
  const there = { client, projectId: await addProject(client, clone.path) }
  const count = (...args: string[]) =>
    clone
      .git(...args)
      .trim()
      .split('\n').length
  const branches = count('branch')

  for (const moment of [30, 120, 300, 600]) {
    const { commit } = await carry(thread.threadId, undefined, there)
    const answer = ask(client, commit).catch(() => undefined)
    await wait(moment)
    await host.kill()
    await answer
    host = await start()
    client.address = host.address
    // The host only answers this request once it has removed incomplete transfers.
    await ask(client, { kind: 'plan', projectId: there.projectId, repoIdentities: [] })
    const { threads } = await client.get<{ threads: Thread[] }>('/api/snapshot')
    expect(threads.filter(({ worktreePath }) => existsSync(worktreePath ?? ''))).toHaveLength(threads.length)
    expect(count('worktree', 'list')).toBe(1 + threads.length)
    expect(count('branch')).toBe(branches + threads.length)
  }
  await host.kill()
})

it('the memory learns nothing from messages that were written before a transfer', async () => {
  const thread = await startThread()
  const dataDir = mkdtempSync(join(home, 'memory-'))
  const host = await startHostProcess(dataDir, { ...process.env, HOME: home })
  const client = await createTestClient(host.address, host.credential)
  const there = { client, projectId: await addProject(client, clone.path) }
  const { commit } = await carry(thread.threadId, undefined, there)
  await ask(client, commit)
  await host.kill()
  const store = openStore(join(dataDir, 'quorvane.sqlite'))
  const { endedAt } = (await thread.history()).completedTurns.at(-1)!
  expect(readLearning(store)?.threads[commit.threadId]?.readUntil).toBe(endedAt)
  store.close()
})

it('explains why a thread cannot be transferred', async () => {
  const busy = await driveThread(source.client, script({ wait: 60_000 } as never), {
    projectId: sourceProject,
  })
  await busy.until('working')
  expect(await ask(source.client, { kind: 'describe', threadId: busy.threadId })).toMatchObject({
    source: { blocker: 'busy' },
  })
  const exported = ask(source.client, { kind: 'export', transferId: 't', threadId: busy.threadId })
  await expect(exported).rejects.toMatchObject({ code: 'thread_transfer_busy' })
  await busy.post('interrupt')

  const thread = await startThread()
  const elsewhere = testFolder()
  targetProject = await addProject(destination.client, elsewhere.path)
  const { commit } = await carry(thread.threadId)
  await expect(ask(destination.client, commit)).rejects.toMatchObject({
    code: 'thread_transfer_target_not_git',
  })
})
