/*
 * These tests run against one host with a practice agent, mostly over its HTTP API, and cover
 * threads: turns, queued input, sessions, reverts, forks and restarts. Most prompts come from
 * script(), whose steps tell the agent what to do, and a test then waits for a thread status or
 * polls the thread's lines until the expected text appears. Host, project folder and event socket
 * are shared, so files, projects and recorded events left by one test are still there for the
 * next. Tests that restart the host close the socket first and therefore stand after those that
 * read its frames. At the end, the recorded events are checked against the schemas and the host's
 * log must be empty.
 */
import { execFileSync } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import { mkdir, mkdtemp, readFile, realpath, rename, rm, symlink, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { fileURLToPath } from 'node:url'
import { afterAll, beforeAll, describe, expect, it } from 'vitest'
import {
  type HostEvent,
  hostEventSchema,
  PairedHostNoticeSchema,
} from '../../renderer/contracts/records/hosts/hostEvent.ts'
import { handoffContextIntro } from '../../renderer/contracts/records/threads/handoffContextIntro.ts'
import type { Project } from '../../renderer/contracts/records/projects/project.ts'
import type { FollowUpQueue } from '../../renderer/contracts/records/threads/runtimeEvent.ts'
import type { Thread } from '../../renderer/contracts/records/threads/thread.ts'
import type { ThreadSnapshot } from '../../renderer/contracts/records/threads/threadSnapshot.ts'
import { BOUNDED_READS } from '../../renderer/contracts/wire/names.ts'
import { PRACTICE_AGENT_KIND } from '../agents/practiceAgent.ts'
import type { ScriptStep } from '../agents/practice/script.ts'
import { config, driveThread, script } from '../testing/driveThread.ts'
import { readConversation } from '../testing/readHistory.ts'
import { startTestHost, type TestHost } from '../testing/startTestHost.ts'
import type { TestSocket } from '../testing/testClient.ts'

/**
 * beforeAll sets these four once and no test reassigns them. A test that moves its project or
 * needs another path adds a project of its own, because changing the shared one would break the
 * tests after it.
 */
let host: TestHost
let folder: string
let projectId: string
let socket: TestSocket
// The socket connects before the first project or thread exists, so that its frames cover what the
// tests cause from the start. The folder becomes a Git repository before it is added as a project;
// the revert tests later look for the host's refs in it.
beforeAll(async () => {
  host = await startTestHost()
  socket = await host.client.connect()
  folder = await mkdtemp(join(tmpdir(), 'quorvane-project-'))
  await writeFile(join(folder, 'README.md'), '# A small project\n')
  execFileSync('git', ['init', '--quiet', folder])
  const command = { kind: 'add-existing', path: folder }
  const { project } = await host.client.post<{ project: Project }>('/api/projects/command', command)
  projectId = project.id
})
afterAll(async () => {
  // Clients silently drop events that don't match their schemas, so check all events that these tests have
  // caused.
  const events = socket.frames.flatMap((frame) => (frame.type === 'event' ? [frame.event] : []))
  // An event passes if it fits either schema. The first filter keeps what hostEventSchema refuses,
  // and the second drops from that whatever PairedHostNoticeSchema accepts. Comparing the rest
  // with an empty list makes a failure print the offending events themselves.
  const misfits = events.filter((event) => !hostEventSchema.safeParse(event).success)
  expect(misfits.filter((event) => !PairedHostNoticeSchema.safeParse(event).success)).toEqual([])
  // Anything the host has logged during any of the tests fails the run here, even if each test
  // passed by itself. A new test that makes the host log something will therefore show up at this
  // line and not in its own result.
  expect(host.log).toEqual([])
  await host.stop()
  await rm(folder, { recursive: true })
})

/**
 * Builds a tool call update whose _meta carries a Claude Code tool name and response. The practice
 * agent can send it through an updates step, so that the worktree tests need no real Claude.
 */
const claudeMove = (toolName: string, toolResponse: object) => ({
  sessionUpdate: 'tool_call' as const,
  toolCallId: 'move',
  title: 'Move',
  _meta: { claudeCode: { toolName, toolResponse } },
})
/**
 * Starts a thread in the shared project with the default configuration. Tests that need another
 * project or approval policy call driveThread directly.
 */
const startThread = (prompt: string) => driveThread(host.client, prompt, { projectId })

it('gives an idle agent MCP servers that were added, and takes away removed ones', async () => {
  const thread = await startThread(script({ say: 'Ready' }))
  await thread.until('finished')
  const change = (command: object) =>
    host.client.post('/api/settings/mcp-servers/command', { scope: { kind: 'global' }, ...command })
  // Unlike the servers in the next two tests, this one must really run, because the agent has to
  // report what it offers. It is started with the same Node executable that runs the tests.
  const args = [fileURLToPath(new URL('../testing/mcpAppServer.mjs', import.meta.url))]
  const transport = { type: 'stdio', command: process.execPath, args }
  const said = async () => (await thread.lines()).at(-1)
  await change({ kind: 'upsert', server: { id: '1', name: 'dough', transport } })
  // The change was made while the agent was idle, so the next message must already reach an agent
  // that has the server. Polling the last line comes before waiting for the status, since the
  // thread was also finished before this message.
  await thread.send(script({ mcp: 'dough' }))
  await expect.poll(said).toContain('dough offers')
  await thread.until('finished')
  await change({ kind: 'remove', serverId: '1' })
  await thread.send(script({ mcp: 'dough' }))
  await expect.poll(said).toContain('I was given no MCP server "dough".')
})

// Counterpart of the test above: here the agent has answered its prompt but goes on working.
// Restarting it to hand over the new server would cut that work off.
it("doesn't restart an agent that works by itself when the MCP servers change", async () => {
  const thread = await startThread(script({ afterwards: 'On my own', goesOn: true }))
  const said = async () => (await thread.lines()).at(-1)
  await expect.poll(said).toBe('agent: On my own')
  const server = { id: '2', name: 'water', transport: { type: 'stdio', command: 'true', args: [] } }
  const change = (command: object) =>
    host.client.post('/api/settings/mcp-servers/command', { scope: { kind: 'global' }, ...command })
  await change({ kind: 'upsert', server })
  await thread.send(script({ mcp: 'water' }))
  // The server is configured by now, yet the agent reports that it has none of that name. This
  // shows that the message reached the same running agent with the servers it was started with.
  await expect.poll(said).toContain('I was given no MCP server "water".')
  // The settings are global to the shared host, so the server must go again or the agents of later
  // tests would be given it too.
  await change({ kind: 'remove', serverId: '2' })
})

// A background command is a second reason not to restart an agent for changed servers. The user is
// told of this in the thread, and the two messages below make sure that the notice isn't repeated
// with each one.
it('says only once that an agent with a background command keeps its earlier MCP servers', async () => {
  const thread = await driveThread(host.client, 'background sleep 600', {
    projectId,
    config: { ...config, approvalPolicy: 'bypass' },
  })
  await thread.until('finished')
  const change = (command: object) =>
    host.client.post('/api/settings/mcp-servers/command', { scope: { kind: 'global' }, ...command })
  const transport = { type: 'stdio', command: 'true', args: [] }
  await change({ kind: 'upsert', server: { id: '3', name: 'salt', transport } })
  const lines = async () => (await thread.lines()).join('\n')
  // Each answer is awaited by its own text before the status is checked. Waiting for the status
  // alone could be satisfied by the turn before.
  for (const answer of ['First', 'Second']) {
    await thread.send(script({ say: answer }))
    await expect.poll(lines).toContain(`agent: ${answer}`)
    await thread.until('finished')
  }
  // The lines are joined and searched with the g flag, so the match holds one entry per
  // occurrence. Two messages were sent after the change, hence a notice per message would give 2
  // and a missing one null; both fail.
  expect((await lines()).match(/keeps its earlier MCP servers/g)).toHaveLength(1)
  await change({ kind: 'remove', serverId: '3' })
  // The command would sleep for 600 seconds, so the session is closed instead of being left to run
  // beside the later tests.
  await thread.post('close')
})

// Uses a project of its own, since the shared folder must stay where it is. The background command
// matters: a running agent normally stays as it is, but here it has to be restarted, because its
// working folder no longer exists under the old path.
it("runs the next message in the project's new folder after the project was moved", async () => {
  const before = await mkdtemp(join(tmpdir(), 'quorvane-project-'))
  const path = `${before}-moved`
  const command = { kind: 'add-existing', path: before }
  const { project } = await host.client.post<{ project: Project }>('/api/projects/command', command)
  const trusted = { config: { ...config, approvalPolicy: 'bypass' }, projectId: project.id }
  const thread = await driveThread(host.client, 'background sleep 600', trusted)
  await thread.until('finished')
  await rename(before, path)
  // The folder is renamed on disk first and the host told afterwards, so at the time of this call
  // the new path already exists.
  await host.client.call('relocateProject', { projectId: project.id, path })
  await thread.post('send', { ...trusted, prompt: script({ run: 'pwd' }, { echo: true }) })
  // The pattern is a string, so toMatch looks for it literally and characters in the path have no
  // special meaning. The line break after the path ensures that pwd printed exactly this folder
  // and not one below it.
  await expect.poll(async () => (await thread.lines()).join()).toMatch(`> ${path}\n`)
  await thread.until('finished')

  // Setting a worktree is a second way to change the folder, this time for the thread instead of
  // the project. By now the background command is gone, so this restart has nothing to report.
  const worktreePath = await mkdtemp(join(tmpdir(), 'quorvane-worktree-'))
  await thread.post('command', { kind: 'set-worktree', threadId: thread.threadId, worktreePath })
  await thread.post('send', { ...trusted, prompt: script({ run: 'pwd' }) })
  await expect.poll(async () => (await thread.lines()).join()).toMatch(`> ${worktreePath}\n`)
  // Only the first restart had a running command to end.
  expect((await thread.lines()).join().match(/stopped its work in the background/g)).toHaveLength(1)
  await rm(path, { recursive: true })
})

it("moves a thread to the project's subfolder of a worktree that Claude creates", async () => {
  // The project is the subfolder shop of the shared repository, not its root. Claude reports the
  // root of the worktree, so the host has to add the project's path within the repository.
  const [mill, worktree] = [folder, await mkdtemp(join(tmpdir(), 'quorvane-worktree-'))]
  for (const place of [join(mill, 'shop'), join(worktree, 'shop')]) await mkdir(place)
  await writeFile(join(worktree, '.git'), '')
  const command = { kind: 'add-existing', path: join(mill, 'shop') }
  const { project } = await host.client.post<{ project: Project }>('/api/projects/command', command)
  const updates = [claudeMove('EnterWorktree', { worktreePath: worktree, worktreeBranch: 'gifts' })]
  const thread = await driveThread(host.client, script({ updates }), { projectId: project.id })
  await thread.until('finished')
  const { worktreePath, worktreeBranch } = (await thread.history()).thread
  // For example, a project at folder/shop and a reported worktree W must give W/shop. Storing W
  // itself would let the agent work one level too high.
  expect([worktreePath, worktreeBranch]).toEqual([join(worktree, 'shop'), 'gifts'])
  await rm(worktree, { recursive: true })
})

it('returns a thread to its project when Claude leaves its worktree, even through a symlink', async () => {
  // The temporary folder may itself lie behind a symlink, so the real path is taken first. That
  // leaves the link made below as the one difference between the project's path and the one the
  // agent reports.
  const place = await realpath(await mkdtemp(join(tmpdir(), 'quorvane-project-')))
  await symlink(place, `${place}-link`)
  const command = { kind: 'add-existing', path: `${place}-link` }
  const { project } = await host.client.post<{ project: Project }>('/api/projects/command', command)
  // The project was added by the path of the link, while restoredCwd names its target. Compared as
  // plain text the two differ, and the thread would seem to have moved to yet another folder.
  const updates = [claudeMove('ExitWorktree', { worktreePath: join(place, 'ovens'), restoredCwd: place })]
  const thread = await driveThread(host.client, script({ updates }), { projectId: project.id })
  await thread.until('finished')
  expect((await thread.history()).thread.worktreePath).toBeUndefined()
  await rm(place, { recursive: true })
  // This removes the link itself, which is why it needs no recursive option and works although its
  // target is already gone.
  await rm(`${place}-link`)
})

describe('a turn', () => {
  it('edits a file only after the user has approved the change', async () => {
    const thread = await startThread('edit notes.md')
    await thread.until('needs_approval')
    // While the approval is open, the file must not exist yet. Without this check, an agent that
    // wrote first and asked afterwards would pass the rest of the test.
    await expect(readFile(join(folder, 'notes.md'))).rejects.toThrow()
    const [change] = (await thread.history()).runtimeItems.filter(({ type }) => type === 'file_change')
    // The change is already part of the history before the answer, with its full path and its
    // kind, so that the user can see what is to be approved.
    expect(change).toMatchObject({ payload: { path: join(folder, 'notes.md'), changeKind: 'create' } })
    await thread.answer('allow')
    await thread.until('finished')
    expect(await readFile(join(folder, 'notes.md'), 'utf8')).toContain('practice agent')
    expect((await thread.history()).completedTurns).toHaveLength(1)
  })

  it("doesn't count the time for which it waited for the user", async () => {
    const thread = await startThread('run true')
    await thread.until('needs_approval')
    const askedAt = Date.now()
    await wait(50)
    // The wait is measured instead of assuming 50 ms, since a timer can be a little off. It starts
    // after the question was seen and ends before the answer is sent, so the host's own figure
    // can't be smaller.
    const waitedMs = Date.now() - askedAt
    await thread.answer('allow')
    await thread.until('finished')
    const [turn] = (await thread.history()).completedTurns
    expect(turn?.waitedMs).toBeGreaterThanOrEqual(waitedMs)
  })

  it("doesn't run a command that the user rejected", async () => {
    const thread = await startThread('run touch refused')
    await thread.until('needs_approval')
    await thread.answer('reject')
    await thread.until('finished')
    expect(await thread.lines()).toContain('agent: All right, I did not run it.')
    // The command would have created this file, so its absence proves more than the agent's words
    // on the line above.
    await expect(readFile(join(folder, 'refused'))).rejects.toThrow()
  })

  it('shows the output of a command that the host runs for the agent', async () => {
    const thread = await startThread('run echo one && echo two')
    await thread.until('needs_approval')
    await thread.answer('allow')
    await thread.until('finished')
    // The last > separates the command from its output in the form that thread.lines() gives; it
    // isn't a redirection. Both output lines must be there, including the final line break.
    expect(await thread.lines()).toContain('command success: echo one && echo two > one\ntwo\n')
  })

  // Each row gives a name, the step that makes the agent fail, the line that the user must see and
  // the status to wait for. What the agent had said before the failure has to stay in the thread
  // in all four cases.
  it.each<[string, ScriptStep, string, Thread['status']]>([
    ['fails', { fail: 'The model is on holiday.' }, 'error: The model is on holiday.', 'error'],
    [
      'needs a login',
      { signIn: true },
      'error: Practice agent needs you to sign in. Then send your message again.',
      'error',
    ],
    ['crashes', { crash: 3 }, 'error: Practice agent ended unexpectedly (exit code 3).', 'error'],
    ['refuses to continue', { stop: 'refusal' }, 'error: The agent refused to continue.', 'error'],
  ])('shows the reason when the agent %s, and can continue afterwards', async (_name, step, line, status) => {
    const thread = await startThread(script({ say: 'Half a' }, step))
    await thread.until(status)
    // The first line is the user's message, whose text is the script itself, so it is left out of
    // the comparison.
    expect((await thread.lines()).slice(1)).toEqual(['agent: Half a', line])
    // The thread must be usable after the error, even if the agent's process has ended. The prompt
    // files lists the project folder, so README.md in the answer shows that a working agent is
    // back in the right place.
    const next = { kind: 'start', projectId, agentKind: PRACTICE_AGENT_KIND, config, prompt: 'files' }
    await thread.post('command', next)
    await thread.until('finished')
    expect((await thread.lines()).at(-1)).toContain('README.md')
  })

  it('shows where another model or agent took over the thread', async () => {
    const thread = await startThread(script({ say: 'Hello' }))
    await thread.until('finished')
    const prompt = script({ say: 'Hello again' })
    // The client chooses the id of the marker, and the host records the marker under it. The test
    // can thus find it again below without knowing ids made by the host.
    await thread.post('send', { prompt, config: { model: 'steady' }, modelSwitchItemId: 'model' })
    await thread.until('finished')
    expect((await thread.history()).thread.config.model).toBe('steady')
    // The new agent is of the same kind as the first, since the practice agent serves for both.
    // The host takes the former kind from providerSwitch, which is why the marker below says
    // other.
    await host.client.post('/api/threads/start', {
      threadId: thread.threadId,
      projectLocation: { kind: 'posix', path: folder },
      agentKind: PRACTICE_AGENT_KIND,
      config,
      prompt: script({ echo: true }),
      providerSwitch: { fromAgentKind: 'other', handoffItemId: 'agent', contextStrategy: 'context-file' },
    })
    await thread.until('finished')
    // The message itself contains the conversation, so the host doesn't add it again.
    expect((await thread.lines()).at(-1)).not.toContain('Hello again')
    const { runtimeItems } = await thread.history()
    const markers = runtimeItems.filter(({ type }) => type === 'model_switch' || type === 'provider_handoff')
    expect(markers).toMatchObject([
      { id: 'model', payload: { fromModel: 'quick', toModel: 'steady' } },
      { id: 'agent', payload: { fromAgentKind: 'other', toAgentKind: PRACTICE_AGENT_KIND } },
    ])
    // Items 0 and 1 are the first message and its answer, so index 2 puts the marker before the
    // message that brought the new model. Behind it, the switch would seem to apply from the
    // answer on.
    expect(runtimeItems.findIndex(({ id }) => id === 'model')).toBe(2)
  })

  // Normally a switch message already carries the conversation. Here the agent fails with a
  // sign-in error before reading it, so the next message, which has no providerSwitch, must bring
  // along what was missed.
  it('tells a new agent the conversation if it had to sign in before it read the message of the switch', async () => {
    const thread = await startThread(script({ say: 'Hello' }))
    await thread.until('finished')
    await host.client.post('/api/threads/start', {
      threadId: thread.threadId,
      projectLocation: { kind: 'posix', path: folder },
      agentKind: PRACTICE_AGENT_KIND,
      config,
      prompt: script({ signIn: true }),
      providerSwitch: { fromAgentKind: 'other', handoffItemId: 'agent', contextStrategy: 'context-file' },
    })
    await thread.until('error')
    await thread.post('send', { prompt: script({ echo: true }), config })
    await thread.until('finished')
    // The echo must contain the first message and, after it, the one that failed. The s flag lets
    // the dot cross line breaks between the two.
    expect((await thread.lines()).at(-1)).toMatch(/"say":"Hello".*signIn/s)
  })

  it("doesn't return to the former agent for a device that missed the switch", async () => {
    const thread = await startThread(script({ say: 'Hello' }))
    await thread.until('finished')
    await thread.post('close')
    // This request comes from a client that still knows an earlier agent and model. It has no
    // providerSwitch, and that is the difference from a wanted change: the host answers with the
    // thread's present agent and keeps its model.
    await host.client.post('/api/threads/start', {
      threadId: thread.threadId,
      projectLocation: { kind: 'posix', path: folder },
      agentKind: 'former',
      config: { model: 'former' },
      prompt: script({ say: 'Still me' }),
    })
    await expect.poll(async () => (await thread.lines()).at(-1)).toBe('agent: Still me')
    const row = { agentKind: PRACTICE_AGENT_KIND, config: { model: config.model } }
    expect((await thread.history()).thread).toMatchObject(row)
  })

  it('uses the title that the agent suggests for the thread, unless it is our handoff text', async () => {
    const intro = handoffContextIntro({ sourceProvider: 'claude', contentKind: 'transcript' })
    // The handoff text comes second on purpose: if it weren't ignored, it would replace the good
    // title. The first suggestion has two lines, of which the title keeps just Bake bread.
    const names = ['Bake bread\nas told', intro].map((title) => ({
      sessionUpdate: 'session_info_update' as const,
      title,
    }))
    const thread = await startThread(script({ updates: names }, { say: 'Done' }))
    await thread.until('finished')
    expect((await thread.history()).thread.title).toBe('Bake bread')
  })

  // An agent may offer a shortened copy of the user's message as title, which tells the user
  // nothing new. The host has to recognize such a copy despite a line break turned into a space or
  // an ellipsis at the end.
  it("keeps the thread's title if the agent only suggests the text of a message", async () => {
    const named = (title: string) =>
      script({ updates: [{ sessionUpdate: 'session_info_update', title }] }, { say: 'Done' })
    const thread = await startThread(`Bake bread.\n${named('Bake bread…')}`)
    await thread.until('finished')
    const titleAfter = async (prompt: string) => {
      await thread.send(prompt)
      await thread.until('finished')
      return (await thread.history()).thread.title
    }
    // The message begins with Yes, and go on in two lines, and the suggestion joins them as Yes,
    // go on…, so the old title stays. In the next call, Bake rolls isn't how the message begins,
    // so it is taken.
    expect(await titleAfter(`Yes,\ngo on\n${named('Yes, go on…')}`)).toBe('Bake bread.')
    expect(await titleAfter(named('Bake rolls'))).toBe('Bake rolls')
  })

  it("doesn't send the history again to a client that has it, until it changes", async () => {
    const thread = await startThread(script({ say: 'Once' }))
    await thread.until('finished')
    // The answer is either a full snapshot or, with unchanged, one without the conversation. Hence
    // all fields of the snapshot are optional here, while the revision is present in both cases.
    type Answer = Partial<ThreadSnapshot> & { historyCache: { revision: string; unchanged?: true } }
    const read = (revision = '') => {
      const query = new URLSearchParams({
        reads: BOUNDED_READS,
        historyCache: 'v1',
        historyRevision: revision,
      })
      return host.client.get<Answer>(`/api/threads/${thread.threadId}/history?${query}`)
    }
    let known = ''
    // Reads once to learn the current revision and again with it. If the host records something
    // between the two reads, the revisions differ, the second answer is a full one and the poll
    // tries again with a new revision.
    const readAgain = async () => {
      known = (await read()).historyCache.revision
      return read(known)
    }
    // The host may still be recording what the turn has changed, so read the thread until that is done.
    await expect.poll(readAgain).toEqual({
      reads: BOUNDED_READS,
      thread: expect.objectContaining({ id: thread.threadId, status: 'finished' }),
      runtimeResumeCursor: expect.any(String),
      contextUsage: null,
      backgroundTasks: [],
      followUpQueue: null,
      pendingSteer: null,
      snapshotSeq: expect.any(Number),
      historyCache: { unchanged: true, revision: expect.any(String) },
    })
    await thread.post('send', { prompt: script({ say: 'Twice' }), config, userMessageItemId: 'user-2' })
    await expect.poll(thread.lines).toContain('agent: Twice')
    // known still holds the revision from before the second message, so the answer must now be
    // complete: two messages and two answers make four items.
    expect((await read(known)).runtimeItems).toHaveLength(4)
  })

  it('can be handed to another agent, and shows as working all the time', async () => {
    const thread = await startThread(script({ say: 'Half a' }, { silence: true }))
    await expect.poll(thread.lines).toContain('agent: Half a')
    // The count of frames marks the moment before the handoff. Slicing from it later leaves out
    // the events of the first agent's start.
    const known = socket.frames.length
    await host.client.post('/api/threads/start', {
      threadId: thread.threadId,
      projectLocation: { kind: 'posix', path: folder },
      agentKind: PRACTICE_AGENT_KIND,
      config,
      prompt: script({ ask: 'May I?' }),
      providerSwitch: { fromAgentKind: 'other', handoffItemId: 'agent', contextStrategy: 'context-file' },
    })
    await thread.until('needs_approval')
    // Puts thread states and runtime event types into one list in the order of arrival. Only in a
    // common list can the test see whether a state such as idle came between the end of one turn
    // and the start of the next session.
    const steps = socket.frames.slice(known).flatMap((frame) => {
      const event = frame.type === 'event' ? (frame.event as HostEvent) : undefined
      if (event?.type === 'thread-state' && event.threadId === thread.threadId) return event.status
      if (event?.type !== 'thread-runtime-events-multi') return []
      return event.batches.flatMap(({ events }) => events.map(({ type }) => type))
    })
    // The first agent's turn ends before the second agent starts. After that, the first agent must no longer
    // change the thread.
    const told = ['turn.completed', 'session.started']
    const changes = [...told, 'inactive', 'idle']
    // The filter keeps the two expected events and the two states that would show the thread as
    // not working. Equality with told therefore checks the order and also that inactive and idle
    // didn't occur.
    expect(steps.filter((step) => changes.includes(step))).toEqual(told)
    // Other windows must learn of the new agent at once, not when it has finished.
    expect(socket.frames.slice(known)).toContainEqual(
      expect.objectContaining({ event: { type: 'remote-threads-changed' } }),
    )
    await thread.answer('allow')
    await thread.until('finished')
  })

  it("reports the agent's start configuration, and lets it summarize its session", async () => {
    const { threadId, until } = await startThread(script({ say: 'Hello' }))
    await until('finished')
    // The reported configuration has more than the client sent: the host adds which of its own MCP
    // servers the agent was given. For crossagentMcp, the test asks just that a boolean is
    // reported.
    const launchConfig = { ...config, crossagentMcp: expect.any(Boolean), browserMcp: false }
    expect(socket.frames).toContainEqual(
      expect.objectContaining({ event: expect.objectContaining({ threadId, launchConfig }) }),
    )
    // The request names a session that doesn't belong to this thread. The host must summarize the
    // session that the thread really has, as the check of sourceSessionId below shows.
    const context = await host.client.call('extractContext', {
      threadId,
      agentKind: PRACTICE_AGENT_KIND,
      sessionRef: { providerSessionId: 'of another thread', discoveredAt: new Date().toISOString() },
      projectLocation: { kind: 'posix', path: folder },
      selection: config,
    })
    expect(context).toMatchObject({
      summary: expect.stringContaining('We practised.'),
      sourceSessionId: expect.not.stringContaining('another'),
    })
  })

  // The last column holds the expected status and, after a colon, a part of the error message. The
  // agent exits with code 3 in all rows, but only in the first is that exit the news; in the
  // others an earlier result or error must survive it.
  it.each([
    ['while it works without a prompt', 'It found', { say: 'Sent a helper' }, 'error: exit code 3'],
    ['before the user has seen the result', '', { say: 'Sent a helper' }, 'finished'],
    ['after it has failed', '', { fail: 'The account is empty.' }, 'error: account is empty'],
  ] as const)('keeps its result or error when the agent exits %s', async (_when, afterwards, step, news) => {
    const thread = await startThread(script({ afterwards, crash: 3 }, step))
    const hasExited = () =>
      socket.frames.some((frame) => {
        // Searching the frame as JSON text finds the thread's id and the event type wherever they
        // are nested. The exit has to be seen before the history is read, or the row would be
        // checked too early.
        const told = JSON.stringify(frame)
        return told.includes(thread.threadId) && told.includes('session.exited')
      })
    await expect.poll(hasExited).toBe(true)
    // For example, error: exit code 3 gives the status error and the reason exit code 3. The entry
    // finished has no colon, so the reason falls back to its default and the status is what
    // counts.
    const [status, reason = ''] = news.split(': ')
    const { thread: row } = await thread.history()
    expect(row.status).toBe(status)
    expect(row.errorMessage ?? '').toContain(reason)
  })

  it('shows what the agent does by itself as a separate turn', async () => {
    const thread = await startThread(script({ say: 'Sent a helper' }, { afterwards: 'It found nothing' }))
    // Waiting for finished wouldn't do, because the thread may have that status after the first
    // turn already. Two completed turns show that the agent's own work was recorded and has ended.
    await expect.poll(async () => (await thread.history()).completedTurns.length).toBe(2)
    expect((await thread.lines()).slice(1)).toEqual(['agent: Sent a helper', 'agent: It found nothing'])
    const { runtimeItems, thread: row } = await thread.history()
    expect(runtimeItems.at(-1)?.state).toBe('completed')
    expect(row.status).toBe('finished')
  })

  it('ends together with its open questions when the user stops it', async () => {
    const thread = await startThread(script({ say: 'Working' }, { ask: 'May I?' }, { say: 'Never said' }))
    await thread.until('needs_approval')
    await thread.post('interrupt')
    await thread.until('finished')
    const { runtimeItems, completedTurns } = await thread.history()
    // Three items mean that the last step, Never said, wasn't reached. The open question must not
    // stay pending, so its tool call ends with the status error.
    expect(runtimeItems.map(({ type, payload }) => [type, payload.status])).toEqual([
      ['user_message', undefined],
      ['assistant_message', undefined],
      ['tool_call', 'error'],
    ])
    expect(completedTurns).toMatchObject([{ wasStopped: true }])
    // The question ended with the turn, so an answer that arrives late is refused instead of being
    // passed to the agent.
    await expect(thread.answer('allow')).rejects.toThrow()
  })

  it('notifies the user if the agent refuses, but not if the user has stopped it', async () => {
    const stopped = await startThread(script({ ask: 'May I?' }))
    await stopped.until('needs_approval')
    await stopped.post('interrupt')
    await stopped.until('finished')
    const refused = await startThread(script({ stop: 'refusal' }))
    const toldOf = ({ threadId }: typeof stopped) =>
      socket.frames.flatMap((frame) => {
        const event = frame.type === 'event' ? (frame.event as Record<string, unknown>) : {}
        return event.type === 'remote-user-notification' && event.threadId === threadId ? [event.outcome] : []
      })
    // The stopped thread ended before the refused one was started. Once the later notification has
    // come, one about the earlier thread would be expected to have come too, which gives the next
    // check its meaning.
    await expect.poll(() => toldOf(refused)).toEqual(['error'])
    expect(toldOf(stopped)).not.toContain('finished')
  })
})

describe('input while the agent works', () => {
  it('sends queued messages one by one, in the order that the user chose', async () => {
    // The open question keeps the turn running, so that messages pile up in the queue and can be
    // rearranged before one of them is sent.
    const thread = await startThread(script({ ask: 'Wait?' }))
    await thread.until('needs_approval')
    const { threadId } = thread
    for (const text of ['first', 'second', 'third']) {
      await host.client.call('queueThreadFollowUp', { threadId, prompt: script({ say: text }), config })
    }
    const queue = await host.client.call<FollowUpQueue>('getThreadFollowUpQueue', { threadId })
    const [first, second, third] = queue.items.map(({ id }) => id)
    // The queue goes from first, second, third to third, first, second. Removing second leaves
    // third, first, and this is the order in which the agent must answer below.
    await host.client.call('reorderQueuedThreadFollowUp', { threadId, id: third, beforeId: first })
    await host.client.call('removeQueuedThreadFollowUp', { threadId, id: second })
    // These are the changes of a client that looked at an older state of the queue: the id exists,
    // but expectedStagedAt doesn't match. Each must be refused, and the message first is later
    // sent with its own prompt.
    const asSeenBefore = { threadId, id: first, expectedStagedAt: 1, prompt: 'x' }
    for (const change of ['edit', 'remove', 'steer'])
      await expect(host.client.call(`${change}QueuedThreadFollowUp`, asSeenBefore)).rejects.toMatchObject({
        code: 'follow_up_changed',
      })
    await thread.answer('allow')
    await expect.poll(async () => (await thread.lines()).at(-1)).toBe('agent: first')
    expect((await thread.lines()).filter((line) => line.startsWith('agent: '))).toEqual([
      'agent: third',
      'agent: first',
    ])
    // A queue that has been sent completely is reported as null, not as an object with an empty
    // list.
    expect(await host.client.call('getThreadFollowUpQueue', { threadId })).toBeNull()
  })

  it('pauses the queue when the user stops the agent', async () => {
    const thread = await startThread(script({ ask: 'Wait?' }))
    await thread.until('needs_approval')
    const { threadId } = thread
    await host.client.call('queueThreadFollowUp', { threadId, prompt: script({ say: 'later' }), config })
    await thread.post('interrupt')
    await thread.until('finished')
    // The message has to survive the stop but must not be sent by itself, since the user has just
    // asked the agent to end. It waits until the queue is resumed below.
    expect(await host.client.call('getThreadFollowUpQueue', { threadId })).toMatchObject({ paused: true })
    await host.client.call('resumeThreadFollowUps', { threadId })
    await expect.poll(async () => (await thread.lines()).at(-1)).toBe('agent: later')
  })

  it('rejects a late request to stop an earlier turn', async () => {
    const thread = await startThread(script({ ask: 'Wait?' }))
    const { threadId } = thread
    await thread.until('needs_approval')
    const nameOfTurn = async () => (await thread.history()).thread.turnId
    const turnId = await nameOfTurn()
    // The queued message asks a question too. The second turn thus stays open after the first has
    // ended, and there is something that a late request could wrongly stop.
    await host.client.call('queueThreadFollowUp', { threadId, prompt: script({ ask: 'And now?' }), config })
    await thread.answer('allow')
    // The thread needs approval in both turns, so the status alone can't tell them apart. The
    // changed turnId proves that the second one runs.
    await expect.poll(nameOfTurn).not.toBe(turnId)
    await thread.until('needs_approval')
    // The request names the turn that was running when the user pressed stop. Without that id, the
    // host couldn't know that the present turn isn't the one meant, and would end the queued
    // message's work.
    const late = thread.post('interrupt', { turnId })
    await expect(late).rejects.toMatchObject({ status: 409, code: 'turn_over' })
    expect((await thread.history()).thread.status).toBe('needs_approval')
    const next = { turnId: await nameOfTurn() }
    await thread.post('interrupt', next)
    await thread.until('finished')
    // Stopping the turn again must do nothing, because it is over.
    await thread.post('interrupt', next)
  })

  it('pauses the queue when the agent fails', async () => {
    const thread = await startThread(script({ ask: 'Wait?' }, { fail: 'No.' }))
    await thread.until('needs_approval')
    const { threadId } = thread
    await host.client.call('queueThreadFollowUp', { threadId, prompt: script({ say: 'later' }), config })
    await thread.answer('allow')
    await thread.until('error')
    // As after a stop, the message is kept and waits. Sending it straight after an error would let
    // the user's next step run on a failed one.
    expect(await host.client.call('getThreadFollowUpQueue', { threadId })).toMatchObject({ paused: true })
  })

  it('sends a steering message as soon as the agent accepts it', async () => {
    const thread = await startThread(script({ ask: 'Wait?' }))
    await thread.until('needs_approval')
    // The message is set while the question is still open, when the agent can't take it up. It has
    // to be kept until the answer below lets the turn go on.
    await thread.post('steer/set', { prompt: script({ say: 'steered' }), config })
    await thread.answer('allow')
    await expect.poll(async () => (await thread.lines()).at(-1)).toBe('agent: steered')
  })

  it('steers an agent within the running turn if the agent supports that', async () => {
    const thread = await startThread('slow 600')
    await expect.poll(async () => (await thread.lines()).join()).toContain('This takes')
    await thread.post('steer/set', { prompt: 'Less salt', config })
    await expect.poll(async () => (await thread.lines()).join()).toContain('I heard you: “Less salt”')
    // The steering message must be listed once, though the host passes it to a turn that is
    // already running. The status on the next line shows that the turn wasn't ended to deliver it.
    expect((await thread.lines()).filter((line) => line === 'user: Less salt')).toHaveLength(1)
    expect((await thread.history()).thread.status).toBe('working')
    await thread.post('interrupt')
  })
})

describe('a session', () => {
  it('rejects input after it has ended, with the error code that makes clients resume it', async () => {
    const thread = await startThread('files')
    await thread.until('finished')
    // The reference is read before the session is closed, like a client that has the thread open
    // would know it. Sending it with the new start is what continues the old session.
    const { sessionRef } = (await thread.history()).thread
    await thread.post('close')
    await expect(thread.send('more')).rejects.toMatchObject({ status: 409, code: 'thread_session_not_live' })
    const projectLocation = { kind: 'posix', path: folder }
    await host.client.post('/api/threads/start', {
      threadId: thread.threadId,
      projectLocation,
      agentKind: PRACTICE_AGENT_KIND,
      config,
      prompt: script({ say: 'back' }),
      sessionRef,
    })
    await expect.poll(async () => (await thread.lines()).at(-1)).toBe('agent: back')
    // An equal id shows that the agent resumed its session. A new session would also answer back,
    // so the line above doesn't prove this.
    expect((await thread.history()).thread.sessionRef?.providerSessionId).toBe(sessionRef?.providerSessionId)
  })

  it('opens only after the previous session of the thread was saved', async () => {
    const thread = await startThread(script({ saves: 2000 }, { say: 'Half a' }, { silence: true }))
    await expect.poll(thread.lines).toContain('agent: Half a')
    // The close isn't awaited yet, because the agent takes two seconds to end. The new start has
    // to be sent within this time, when the thread is already shown as inactive but its session
    // isn't saved.
    const closed = thread.post('close')
    await thread.until('inactive')
    const known = socket.frames.length
    await host.client.post('/api/threads/start', {
      threadId: thread.threadId,
      projectLocation: { kind: 'posix', path: folder },
      agentKind: PRACTICE_AGENT_KIND,
      config,
      prompt: script({ ask: 'May I?' }),
    })
    await closed
    // These are the frames from the start request up to the end of the close. They must contain
    // the old session's exit and no new session yet; if both overlapped, the new agent could read
    // a session that is only partly saved.
    const told = JSON.stringify(socket.frames.slice(known))
    expect(told).toContain('session.exited')
    expect(told).not.toContain('session.started')
    await thread.until('needs_approval')
    await thread.answer('reject')
    await thread.until('finished')
  })

  it('reverts the conversation and the files to the state before a message', async () => {
    const thread = await startThread('files')
    await thread.until('finished')
    const { threadId } = thread
    const checkpoint = {
      threadId,
      checkpointItemId: 'user-2',
      projectLocation: { kind: 'posix', path: folder },
    }
    // Saves the files under the id of the message that is sent next. It must come before that
    // message, since the agent may edit README.md without asking.
    await host.client.call('createFileCheckpoint', checkpoint)
    const input = { prompt: 'edit README.md', config: { model: 'quick', approvalPolicy: 'bypass' } }
    await thread.post('send', { ...input, userMessageItemId: 'user-2' })
    await expect
      .poll(async () => (await thread.lines()).at(-1))
      .toBe('agent: Done. The change stands under Changes.')
    await thread.until('finished')
    // The host records the files right after a turn. This test is faster than any user, so wait for that.
    const kept = () =>
      execFileSync('git', ['for-each-ref', 'refs/quorvane'], { cwd: folder, encoding: 'utf8' })
    await expect.poll(kept).toContain('/end/')
    // A file of the user's own, made after the state at the end of the turn was recorded. The
    // revert must undo the agent's changes and leave this one alone, so it appears neither in
    // files nor among the losses.
    await writeFile(join(folder, 'mine.md'), 'written after the turn')
    const answer = await thread.post('checkpoint-revert', { checkpointItemId: 'user-2', operationKey: 'k' })
    expect(answer).toMatchObject({ outcome: 'completed', files: ['README.md'] })
    expect(await readFile(join(folder, 'mine.md'), 'utf8')).toBe('written after the turn')
    expect(await readFile(join(folder, 'README.md'), 'utf8')).toBe('# A small project\n')
    const { thread: row } = await thread.history()
    expect(row).toMatchObject({ status: 'inactive', canResumeWithConfig: true })
    // The agent's session has seen the reverted message. Keeping the reference would let the agent
    // remember what the user has taken back, so the thread has to go on without it.
    expect(row.sessionRef).toBeUndefined()
    expect(await thread.lines()).toHaveLength(3)
  })

  it('reverts files even if the client created no checkpoint for the message', async () => {
    const thread = await startThread(script({ say: 'Ready' }))
    await thread.until('finished')
    const input = { prompt: 'edit README.md', config: { model: 'quick', approvalPolicy: 'bypass' } }
    await thread.post('send', { ...input, userMessageItemId: 'user-3' })
    // Relies on the shared README.md being in its first state, which the test above restores. The
    // changed content shows that the new turn has done its edit; the status was finished even
    // before the message was sent.
    await expect.poll(() => readFile(join(folder, 'README.md'), 'utf8')).not.toBe('# A small project\n')
    await thread.until('finished')
    // There was no createFileCheckpoint call, so the host must have saved the files by itself
    // before the turn began. Otherwise nothing would be known of the old content.
    const answer = await thread.post('checkpoint-revert', { checkpointItemId: 'user-3', operationKey: 'k' })
    expect(answer).toMatchObject({ outcome: 'completed', files: ['README.md'] })
    expect(await readFile(join(folder, 'README.md'), 'utf8')).toBe('# A small project\n')
  })

  it('sends an empty snapshot to a client that asks for changes after everything was reverted', async () => {
    const thread = await startThread(script({ say: 'Gone' }))
    await thread.until('finished')
    const { runtimeItems, runtimeResumeCursor, snapshotSeq } = await thread.history()
    // Cursor and sequence number are from before the revert. A list of additions can't express
    // that items have gone, so the host must answer with a whole snapshot, even if it has no
    // items.
    const changes = `cursor=${runtimeResumeCursor}&afterSeq=${snapshotSeq}`
    await thread.post('checkpoint-revert', { checkpointItemId: runtimeItems[0]!.id, operationKey: 'k' })
    expect(await host.client.get(`/api/threads/${thread.threadId}/history/changes?${changes}`)).toMatchObject(
      { kind: 'snapshot', snapshot: { runtimeItems: [] } },
    )
  })

  it('rejects a message that another window sends during a revert', async () => {
    // The agent ends slowly, so that the revert is still waiting for it when the message comes.
    const thread = await startThread(script({ saves: 1000 }, { say: 'Kept' }))
    await thread.until('finished')
    const { runtimeItems } = await thread.history()
    const reverting = thread.post('checkpoint-revert', {
      checkpointItemId: runtimeItems[0]!.id,
      operationKey: 'k',
    })
    // Gives the revert time to begin. The agent needs a second to end, so the message below
    // arrives while the revert is still going on.
    await wait(50)
    const message = { prompt: script({ say: 'Late' }), userMessageItemId: 'late' }
    await expect(thread.restart(message)).rejects.toMatchObject({ code: 'thread_taken_back' })
    await thread.restart({ prompt: '' })
    expect(await reverting).toMatchObject({ outcome: 'completed' })
    // The same message with the same id is now accepted. The refusal was for the duration of the
    // revert, and must not have recorded the message or used up its id.
    await thread.restart(message)
    await expect.poll(() => thread.lines()).toContain('agent: Late')
  })

  it('clears an error when its turn is reverted', async () => {
    const thread = await startThread(script({ say: 'Kept' }))
    await thread.until('finished')
    await thread.post('send', { prompt: script({ crash: 1 }), config, userMessageItemId: 'failing' })
    await thread.until('error')
    await thread.post('checkpoint-revert', { checkpointItemId: 'failing', operationKey: 'k' })
    const { thread: row } = await thread.history()
    // The error belongs to the reverted turn, so status, attention and message must all be reset.
    // A leftover in one of them would point the user to a failure that the thread no longer shows.
    expect(row).toMatchObject({ status: 'inactive', attention: 'none' })
    expect(row.errorMessage).toBeUndefined()
  })

  it('continues in a fork that knows the conversation up to the chosen message', async () => {
    const thread = await startThread(script({ say: 'Kept' }))
    await thread.until('finished')
    // Taken after the first turn, so this is the id of the answer Kept. The fork includes this
    // item and nothing after it.
    const kept = (await thread.history()).runtimeItems.at(-1)!.id
    await thread.send(script({ say: 'Left behind' }))
    await expect.poll(async () => (await thread.history()).completedTurns.length).toBe(2)
    const fork = randomUUID()
    // Gives the source thread a memory mode before the fork is made. The fork must take it over,
    // or a choice that the user made for the conversation would be lost in its copy.
    const leaveOut = { action: 'thread-mode', threadId: thread.threadId, mode: 'recall' }
    await host.client.post('/api/memory/catalog', leaveOut)
    const command = { kind: 'fork', sourceThreadId: thread.threadId, throughItemId: kept, title: 'Copy' }
    await host.client.post(`/api/threads/${fork}/command`, command)
    expect((await readConversation(host.client, fork)).at(-1)).toBe('agent: Kept')
    const memory = await host.client.post('/api/memory/catalog', { action: 'status', threadId: fork })
    expect(memory).toMatchObject({ result: { threadMode: 'recall' } })
    await host.client.post('/api/threads/start', {
      threadId: fork,
      projectLocation: { kind: 'posix', path: folder },
      agentKind: PRACTICE_AGENT_KIND,
      config,
      prompt: script({ echo: true }),
    })
    // The fork starts without a sessionRef, so the agent knows nothing of the source thread and
    // the host has to tell it the conversation. The capital A is from that retelling, which the
    // agent echoes; the thread's own lines have a small one.
    await expect.poll(async () => (await readConversation(host.client, fork)).at(-1)).toContain('Agent: Kept')
  })

  it('shows as interrupted when the host was stopped while the agent worked', async () => {
    const thread = await startThread(
      script(
        {
          updates: [
            {
              sessionUpdate: 'tool_call',
              toolCallId: 'c',
              title: 'Bake',
              kind: 'execute',
              status: 'in_progress',
            },
          ],
        },
        { wait: 60_000 },
      ),
    )
    // The host may be stopped only after the running command has been recorded. Otherwise there
    // would be no unfinished item for the restarted host to close.
    await expect
      .poll(async () => (await thread.history()).runtimeItems.at(-1)?.type)
      .toBe('command_execution')
    // The socket is closed before the host goes down, and nothing here connects it again. Tests
    // that look at socket.frames therefore have to stand above this one.
    await socket.close()
    await host.restart()
    const { thread: row, completedTurns, runtimeItems } = await thread.history()
    // No agent is left to finish the command, so the restarted host must close the item itself.
    // wasInterrupted keeps it from looking like a command that ended normally.
    expect(runtimeItems.at(-1)).toMatchObject({ state: 'completed', payload: { wasInterrupted: true } })
    expect(row).toMatchObject({ status: 'inactive', interruptedTurn: { reason: 'host_stopped' } })
    expect(completedTurns).toHaveLength(1)

    // Opening the thread starts its agent. This must notify nobody, and keep the offer to continue the
    // interrupted turn.
    const wake = { threadId: thread.threadId, agentKind: PRACTICE_AGENT_KIND, config, prompt: '' }
    await host.client.post('/api/threads/start', {
      ...wake,
      projectLocation: { kind: 'posix', path: folder },
    })
    const shown = async () => (await thread.history()).thread
    // The unchanged updatedAt means that opening the thread doesn't count as activity. The reason
    // for the interruption must still be there, although an agent is running again.
    await expect.poll(shown).toMatchObject({
      status: 'idle',
      updatedAt: row.updatedAt,
      interruptedTurn: { reason: 'host_stopped' },
    })
    expect((await thread.history()).completedTurns).toHaveLength(1)
  })

  // The prompt's own turn was over here, and the agent worked on without one. That work is also
  // lost when the host stops, so the thread must not simply look finished.
  it('shows as interrupted when the host was stopped while the agent worked by itself', async () => {
    const thread = await startThread(script({ afterwards: 'Still baking', goesOn: true }))
    await expect.poll(thread.lines).toContain('agent: Still baking')
    await socket.close()
    await host.restart()
    const { thread: row } = await thread.history()
    expect(row).toMatchObject({ status: 'inactive', interruptedTurn: { reason: 'host_stopped' } })
  })

  it('shows after a restart that it waited for the user, without marking the question as cancelled', async () => {
    const thread = await startThread('run touch waited')
    await thread.until('needs_approval')
    await socket.close()
    await host.restart()
    const { thread: row, runtimeItems } = await thread.history()
    // wasWaiting tells this case from an agent that was cut off in its work. The user didn't
    // cancel anything, so the question is closed as unanswered instead.
    expect(row.interruptedTurn).toMatchObject({ reason: 'host_stopped', wasWaiting: true })
    expect(JSON.stringify(runtimeItems)).not.toContain('wasCancelled')
    expect(runtimeItems.at(-1)).toMatchObject({ state: 'completed', payload: { isUnanswered: true } })
  })

  it.each([
    ['question', 'Which database should the service use?'],
    ['choice', 'Where should this go first?'],
    ['form', 'Describe the release'],
  ])('still shows an unanswered question (kind: %s) after a host restart', async (prompt, question) => {
    const thread = await startThread(prompt)
    await thread.until('needs_reply')
    await socket.close()
    await host.restart()
    const { runtimeItems } = await thread.history()
    // The agent that asked is gone, but the user must still be able to read what it wanted to
    // know. The question's text is kept, and the empty selected list shows that no answer was
    // given.
    expect(runtimeItems.find(({ type }) => type === 'question_answer')).toMatchObject({
      state: 'completed',
      payload: { questions: [{ question, selected: [] }] },
    })
  })

  it('ends when its thread is deleted', async () => {
    // The silent step keeps the agent working, so the thread is deleted in the middle of a turn.
    // The host must accept that without waiting for the turn to end.
    const thread = await startThread(script({ silence: true }))
    await thread.until('working')
    await thread.post('command', { kind: 'delete' })
    await expect(thread.history()).rejects.toMatchObject({ status: 404 })
  })
})
