import { randomUUID } from 'node:crypto'
import { mkdirSync, rmSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { expect, it } from 'vitest'
import type { PromptSegment } from '../../renderer/contracts/records/threads/promptSegment.ts'
import type { BackgroundTask } from '../../renderer/contracts/records/threads/runtimeEvent.ts'
import type { ThreadSnapshot } from '../../renderer/contracts/records/threads/threadSnapshot.ts'
import { PRACTICE_AGENT_KIND } from '../agents/practiceAgent.ts'
import { hostForFolders, testFolder, testRepository } from '../git/testRepository.ts'
import { openStore } from '../store/openStore.ts'
import { config as quick, script } from '../testing/driveThread.ts'
import { readConversation } from '../testing/readHistory.ts'

const { host } = hostForFolders()
/** The agent doesn't ask for permissions. */
const config = { ...quick, approvalPolicy: 'bypass' }

async function openProject(scripts: object = {}) {
  const folder = testRepository({ 'flour.txt': 'rye' })
  const { client } = host()
  const { project } = await client.post<{ project: { id: string } }>('/api/projects/command', {
    kind: 'add-existing',
    path: folder.path,
  })
  await client.post('/api/projects/command', { kind: 'update', projectId: project.id, patch: { scripts } })
  return { folder, projectId: project.id }
}

async function create(projectId: string, prompt: string, newWorktree?: object, more: object = {}) {
  const threadId = randomUUID()
  const path = `/api/threads/${threadId}`
  const { client } = host()
  const firstMessage = { prompt, userMessageItemId: 'first', newWorktree }
  const common = { projectId, title: 'Bake', agentKind: PRACTICE_AGENT_KIND, config }
  const body = { kind: 'create', ...common, ...(newWorktree && { worktreeBranch: 'bake' }), firstMessage }
  await client.post(`${path}/command`, { ...body, ...more }, { commandId: threadId })
  const history = () => client.get<ThreadSnapshot>(`${path}/history`)
  return {
    threadId,
    row: async () => (await history()).thread,
    lines: () => readConversation(client, threadId),
    items: async () => (await history()).runtimeItems,
    isUnsent: async () =>
      (await history()).runtimeItems.find(({ id }) => id === 'first')?.payload.isUnsent === true,
    post: (action: string, input: object) => client.post(`${path}/${action}`, input),
    sendAgain: (from = threadId) =>
      host().client.post('/api/threads/start', {
        ...common,
        threadId: from,
        prompt: '',
        userMessageItemId: 'first',
        projectLocation: { kind: 'posix', path: '/' },
      }),
  }
}

const newBranch = { createBranch: true, transferUncommitted: false }

it("creates a new thread's worktree, runs the setup script, and starts the agent there", async () => {
  const { folder, projectId } = await openProject({ setupScript: 'echo milled && cp flour.txt milled.txt' })
  folder.write({ 'water.txt': 'warm' })
  const socket = await host().client.connect()
  const thread = await create(projectId, script({ run: 'cat milled.txt water.txt' }), {
    ...newBranch,
    transferUncommitted: true,
  })
  // The thread has no agent yet, so the host must queue this message.
  await thread.post('send', { prompt: script({ say: 'Then' }), config, userMessageItemId: 'second' })
  await expect.poll(async () => (await thread.lines()).at(-1)).toBe('agent: Then')
  expect(
    (await thread.lines()).map((line) => line.replace(/^user: script.*"(\w+)":.*$/, 'user: $1')),
  ).toEqual([
    'user: run',
    // Read-only devices see the conversation, and the script may contain keys.
    'command success: Setup > milled\n',
    expect.stringMatching(/^command success: cat .* > ryewarm/),
    'user: say',
    'agent: Then',
  ])
  const { worktreePath } = await thread.row()
  expect(worktreePath).toContain('bake')
  expect(folder.git('status', '--short')).toBe('')
  // Windows must get the worktree before the agent starts. Otherwise they would show the changes of
  // the project's folder as the agent's.
  const row = expect.objectContaining({ status: 'launching', worktreePath }) as unknown
  expect(socket.frames).toContainEqual(
    expect.objectContaining({ event: { type: 'remote-threads-changed', rows: [row] } }),
  )
  await socket.close()
})

it('starts the agent when the user stops the setup script', async () => {
  const { projectId } = await openProject({ setupScript: 'echo milling; sleep 1000' })
  const thread = await create(projectId, script({ say: 'Done' }), newBranch)
  const { client } = host()
  const tasks = async () =>
    (await client.get<ThreadSnapshot>(`/api/threads/${thread.threadId}/history`)).backgroundTasks
  await expect.poll(tasks).toHaveLength(1)
  const [{ stopAction, outputAction }] = (await tasks()) as [BackgroundTask]
  const act = (action: BackgroundTask['stopAction']) =>
    client.call('invokeThreadSessionAction', {
      threadId: thread.threadId,
      actionId: action!.id,
      payload: action!.payload,
    })
  await expect.poll(() => act(outputAction)).toMatchObject({ output: 'milling\n' })
  await act(stopAction)
  await expect.poll(async () => (await thread.lines()).at(-1)).toBe('agent: Done')
  expect(await tasks()).toEqual([])
})

it('runs the first message with permissions that changed while the worktree was set up', async () => {
  const { projectId } = await openProject({ setupScript: 'sleep 2' })
  const thread = await create(projectId, script({ ask: 'May I?' }), newBranch)
  await thread.post('command', { kind: 'set-permissions', permissions: { approvalPolicy: 'ask' } })
  await expect.poll(async () => (await thread.row()).status).toBe('needs_approval')
})

it('starts only the agent to which the user has switched while the worktree was set up', async () => {
  const { projectId } = await openProject({ setupScript: 'sleep 2' })
  const thread = await create(projectId, script({ say: 'Rye' }), newBranch)
  await host().client.post('/api/threads/start', {
    threadId: thread.threadId,
    projectLocation: { kind: 'posix', path: '/' },
    agentKind: PRACTICE_AGENT_KIND,
    config: { ...config, model: 'steady' },
    prompt: script({ run: 'pwd' }),
    providerSwitch: { fromAgentKind: 'other', handoffItemId: 'agent', contextStrategy: 'context-file' },
  })
  await expect.poll(async () => (await thread.row()).status).toBe('finished')
  const { config: taken, worktreePath } = await thread.row()
  expect(taken.model).toBe('steady')
  const lines = await thread.lines()
  expect(lines.at(-1)).toContain(`> ${worktreePath}`)
  expect(lines).not.toContain('agent: Rye')
  // The new agent got this message with the conversation so far.
  expect(await thread.isUnsent()).toBe(false)
})

it("marks the first message as unsent if the worktree can't be created, and can send it later", async () => {
  const { folder, projectId } = await openProject()
  folder.git('branch', 'bake')
  const thread = await create(projectId, script({ say: 'Done' }), newBranch)
  await expect.poll(thread.isUnsent).toBe(true)
  expect(await thread.row()).toMatchObject({ status: 'error', errorMessage: expect.stringContaining('bake') })
  folder.git('branch', '-D', 'bake')
  await thread.sendAgain()
  await expect.poll(async () => (await thread.lines()).at(-1)).toBe('agent: Done')
  expect(await thread.isUnsent()).toBe(false)
})

it('tells each new agent that a message was never sent, even after others got the conversation', async () => {
  const { folder, projectId } = await openProject()
  folder.git('branch', 'bake')
  const thread = await create(projectId, 'Delete them', newBranch)
  await expect.poll(thread.isUnsent).toBe(true)
  folder.git('branch', '-D', 'bake')
  await startAgain(projectId, thread.threadId, script({ say: 'Rye' }))
  await expect.poll(async () => (await thread.row()).status).toBe('finished')
  const [, second] = (await thread.items()).filter(({ type }) => type === 'user_message')
  // After a revert, the next message starts a new session.
  await thread.post('checkpoint-revert', { checkpointItemId: second!.id, operationKey: 'k' })
  await startAgain(projectId, thread.threadId, script({ echo: true }))
  await expect
    .poll(async () => (await thread.lines()).at(-1))
    .toContain('User, in a message that was stopped or failed before any agent read it: Delete them')
})

it.each([
  ['a fork', () => undefined],
  [
    'a fork from an earlier version of the app',
    (dataDir: string) => {
      const store = openStore(join(dataDir, 'quorvane.sqlite'))
      store.prepare("UPDATE thread_states SET record = json_remove(record, '$.unheard')").run()
      store.close()
    },
  ],
])('%s can send the unsent message of the original thread', async (_name, age) => {
  const { folder, projectId } = await openProject()
  folder.git('branch', 'bake')
  const thread = await create(projectId, script({ say: 'Done' }), newBranch)
  await expect.poll(thread.isUnsent).toBe(true)
  const { client } = host()
  const fork = randomUUID()
  const command = { kind: 'fork', sourceThreadId: thread.threadId, title: 'Copy' }
  await client.post(`/api/threads/${fork}/command`, command)
  const { runtimeItems } = await client.get<ThreadSnapshot>(`/api/threads/${fork}/history`)
  expect(runtimeItems.map(({ payload }) => [payload.isUnsent, payload.unsentReason])).toEqual([
    [true, undefined],
  ])
  await host().restart(() => age(host().dataDir))
  await thread.sendAgain(fork)
  await expect.poll(async () => (await readConversation(host().client, fork)).at(-1)).toBe('agent: Done')
})

it("if the host stops during setup, the thread's error contains the unsent message to its terminal agent", async () => {
  const { projectId } = await openProject({ setupScript: 'sleep 1000' })
  const thread = await create(projectId, 'Bake rye', newBranch, { presentationMode: 'terminal' })
  await expect.poll(async () => (await thread.row()).worktreePath).toBeDefined()
  await host().restart()
  const told = { status: 'error', errorMessage: expect.stringContaining('Bake rye') as string }
  expect(await thread.row()).toMatchObject(told)
})

it('keeps files that someone added to the worktree of an interrupted setup', async () => {
  const { folder, projectId } = await openProject()
  const worktree = testFolder()
  folder.git('worktree', 'add', '--quiet', '-b', 'bake', worktree.path)
  worktree.write({ 'yeast.txt': 'fresh' })
  const thread = await create(projectId, script({ say: 'Done' }), newBranch)
  await expect.poll(thread.isUnsent).toBe(true)
  await host().restart(() => {
    const store = openStore(join(host().dataDir, 'quorvane.sqlite'))
    store
      .prepare("UPDATE thread_states SET record = json_set(record, '$.newPlace.isBegun', json('true'))")
      .run()
    store.close()
  })
  await thread.sendAgain()
  await expect.poll(async () => (await thread.row()).status).toBe('error')
  expect(worktree.read('yeast.txt')).toBe('fresh')
})

it("marks the first message as unsent if the agent isn't installed", async () => {
  const { projectId } = await openProject()
  const thread = await create(projectId, 'Hello', undefined, { agentKind: 'acp-generic:none' })
  await expect.poll(thread.isUnsent).toBe(true)
})

it('deletes a new worktree and its branch if the thread is deleted during setup', async () => {
  const { folder, projectId } = await openProject()
  const thread = await create(projectId, script({ say: 'Done' }), newBranch)
  await thread.post('command', { kind: 'delete' })
  await expect.poll(() => folder.git('worktree', 'list').trim().split('\n')).toHaveLength(1)
  await expect.poll(() => folder.git('branch', '--list', 'bake')).toBe('')
})

it('recreates a deleted worktree for the next message, unless its branch was deleted too', async () => {
  const { folder, projectId } = await openProject({ setupScript: 'cp flour.txt milled.txt' })
  const thread = await create(
    projectId,
    script({ run: 'git switch --quiet --create rolls; git commit --quiet --allow-empty -m Risen' }),
    newBranch,
  )
  const goOn = async (prompt: string) => {
    const { worktreePath } = await thread.row()
    // Delete the parent folder, which contains all worktrees of the project, so that the host has to create
    // both again.
    rmSync(dirname(worktreePath!), { recursive: true })
    // The agent still runs in the deleted folder, so the host must end it and refuse the message.
    const sent = thread.post('send', { prompt, config })
    await expect(sent).rejects.toThrow("The agent isn't running")
    await startAgain(projectId, thread.threadId, prompt)
    return worktreePath
  }
  await expect.poll(async () => (await thread.row()).status).toBe('finished')
  const socket = await host().client.connect()
  const place = await goOn(script({ run: 'pwd; git log --format=%s; cat milled.txt' }))
  await expect
    .poll(async () => (await thread.lines()).at(-1))
    .toMatch(new RegExp(`> ${place}\nRisen\nfirst\nrye$`))
  // The message must never show as unsent, or the user would send it again.
  expect(JSON.stringify(socket.frames)).not.toContain('"isUnsent":true')
  await socket.close()

  await expect.poll(async () => (await thread.row()).status).toBe('finished')
  folder.git('worktree', 'remove', '--force', place!)
  folder.git('branch', '-D', 'rolls')
  mkdirSync(place!, { recursive: true })
  await goOn('More')
  await expect
    .poll(async () => (await thread.row()).errorMessage)
    .toMatch(/"rolls" were deleted\. Fork the thread/)
})

it('unarchives a thread when a message arrives, but not when only its agent is started', async () => {
  const { projectId } = await openProject()
  const thread = await create(projectId, script({ say: 'Done' }))
  await expect.poll(async () => (await thread.row()).status).toBe('finished')
  await thread.post('command', { kind: 'archive' })
  await startAgain(projectId, thread.threadId, '')
  expect((await thread.row()).archived).toBe(true)
  await startAgain(projectId, thread.threadId, '', [{ kind: 'attachment', path: 'bread.png' }])
  expect((await thread.row()).archived).toBe(false)
})

/** Sends a message like a client does when the thread's agent isn't running. */
function startAgain(projectId: string, threadId: string, prompt: string, segments?: PromptSegment[]) {
  const projectLocation = { kind: 'posix', path: '/' }
  const start = { projectId, projectLocation, agentKind: PRACTICE_AGENT_KIND, config, title: 'Bake' }
  return host().client.post('/api/threads/start', { ...start, threadId, prompt, segments })
}
