/*
 * Exercises the listing and import of earlier agent sessions through a running host, with a
 * practice agent whose sessions come from a JSON file. The tests write that file, list or import
 * through the host, and read the resulting thread back. They share the file and the host's state,
 * so their order matters: later tests use sessions that earlier ones wrote, and a session can be
 * imported only once. The host also reuses an agent's answer for a while, so a rewritten file
 * surely counts only after a list with `fresh`.
 */
import { randomUUID } from 'node:crypto'
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, it, vi } from 'vitest'
import { HOME_PROJECT_ID } from '../../renderer/contracts/records/projects/project.ts'
import type { ThreadSnapshot } from '../../renderer/contracts/records/threads/threadSnapshot.ts'
import type { EarlierSession } from '../agents/practice/earlierSessions.ts'
import { PRACTICE_AGENT_KIND } from '../agents/practiceAgent.ts'
import { hostForFolders } from '../git/testRepository.ts'
import { config, driveThread, script } from '../testing/driveThread.ts'
import { earlierSession } from '../testing/earlierSession.ts'
import { readConversation } from '../testing/readHistory.ts'

const folder = mkdtempSync(join(tmpdir(), 'sessions-'))
const file = join(folder, 'sessions.json')
vi.stubEnv('PRACTICE_SESSIONS', file)
afterAll(() => rmSync(folder, { recursive: true }))
const { host, call } = hostForFolders()

const list = (filter: object = {}) =>
  call('listImportableSessions', { agentKind: PRACTICE_AGENT_KIND, ...filter })
/**
 * The default path has the form that the session finder gives a listed session: agent kind, slash,
 * session id. Pass undefined to keep it when only the title matters.
 */
const importAs = (threadId: string, id: string, path = `${PRACTICE_AGENT_KIND}/${id}`, title = 'Imported') =>
  host().client.post(`/api/threads/${threadId}/command`, {
    kind: 'import-session',
    projectId: HOME_PROJECT_ID,
    agentKind: PRACTICE_AGENT_KIND,
    model: config.model,
    title,
    path,
    providerSessionId: id,
  })

it('lists the earlier sessions of agents, without those of our own threads and tasks', async () => {
  const own = await driveThread(host().client, script({ say: 'Mine' }))
  await own.until('finished')
  // Only the first two may be offered. The next two are dropped because of their folders, and the
  // last because its id is that of a thread's session.
  const sessions = [
    earlierSession('oven', 'The cold oven', folder),
    earlierSession('lost', 'A lost folder', join(folder, 'gone')),
    earlierSession('errand', 'Write a title', join(host().dataDir, 'tasks', 'quorvane-task-x')),
    earlierSession('probe', 'New session', join(tmpdir(), 'quorvane-agent-x')),
    earlierSession((await own.history()).thread.sessionRef!.providerSessionId, 'Own', folder),
  ]
  writeFileSync(file, JSON.stringify(sessions))

  expect((await list()).sessions).toMatchObject([
    { title: 'The cold oven', cwdExists: true },
    { title: 'A lost folder', cwdExists: false },
  ])
  // The agent still has the session that the user deletes here, so the import has to leave it out.
  await own.post('command', { kind: 'delete' })
  // The agent's cached answer may be reused here, but the host's own and deleted sessions are
  // filtered out anew on each call, so the deletion counts at once.
  expect((await list()).sessions).toHaveLength(2)
  const found = await list({ query: 'OVEN cold' })
  expect(found.sessions).toHaveLength(1)
  // The facets are collected before the query is applied, so they still contain the folder of the
  // session that the query excludes.
  expect(found.facets.folders).toContain(join(folder, 'gone'))
})

it('names an agent that could not list its sessions, and asks it again only on request', async () => {
  const past = readFileSync(file, 'utf8')
  writeFileSync(file, 'broken')
  const failed = { sessions: [], truncated: false, unlisted: [PRACTICE_AGENT_KIND] }
  expect(await list({ fresh: true })).toMatchObject(failed)
  writeFileSync(file, past)
  // The file is whole again, but a failure is cached like any other answer, so the agent is still
  // reported as unlisted.
  expect(await list()).toMatchObject(failed)
  const { sessions, unlisted } = await list({ fresh: true })
  expect(sessions).toHaveLength(2)
  expect(unlisted).toEqual([])
})

it('imports a session once, with its history, and can continue it', async () => {
  const { client } = host()
  const threadId = randomUUID()
  // Needs the session that the first test wrote and the second one restored.
  await importAs(threadId, 'oven')
  const history = () => client.get<ThreadSnapshot>(`/api/threads/${threadId}/history`)
  const lines = await readConversation(client, threadId)
  expect([lines[0], lines.at(-1)]).toEqual(['user: Why is the oven cold?', 'agent: Nobody lit it.'])
  expect((await history()).runtimeItems.map(({ type }) => type)).toContain('command_execution')
  // The message field must show the session's actual settings, even before the first message.
  expect((await history()).thread.config).toMatchObject({ model: config.model, approvalPolicy: 'ask' })

  await expect(importAs(threadId, 'oven')).rejects.toMatchObject({ code: 'thread_already_exists' })
  // A new thread id gets past the first check, so this refusal is about the session itself.
  await expect(importAs(randomUUID(), 'oven')).rejects.toMatchObject({ code: 'session_already_imported' })

  const start = { kind: 'start', projectId: HOME_PROJECT_ID, agentKind: PRACTICE_AGENT_KIND, config }
  await client.post(`/api/threads/${threadId}/command`, { ...start, prompt: script({ say: 'Lit now' }) })
  await expect.poll(async () => (await readConversation(client, threadId)).at(-1)).toBe('agent: Lit now')
  // The thread still refers to the imported session after the new turn, so the agent continued it
  // instead of beginning another.
  expect((await history()).thread).toMatchObject({
    sessionRef: { providerSessionId: 'oven' },
    config: { importedFrom: { path: `${PRACTICE_AGENT_KIND}/oven` } },
  })
})

// The second case has a valid path but a foreign id, so a check of the path alone would let it
// through. The listed session must not be imported before this test, or the refusal could have
// another reason.
it.each([
  ['a session that no agent listed', 'made-up', undefined],
  ['an unknown session with the path of a listed one', 'made-up', `${PRACTICE_AGENT_KIND}/lost`],
])('refuses to import %s', async (_name, id, path) => {
  await expect(importAs(randomUUID(), id, path)).rejects.toMatchObject({ code: 'session_not_found' })
})

it('names a session after its first message if its title from OpenCode is only a date', async () => {
  const threadId = randomUUID()
  await importAs(threadId, 'lost', undefined, 'New session - 2026-12-30T18:12:58.013Z')
  const { thread } = await host().client.get<ThreadSnapshot>(`/api/threads/${threadId}/history`)
  expect(thread.title).toBe('Why is the oven cold?')
})

it('omits sessions that a thread abandoned after a revert or a switch to another agent', async () => {
  const own = await driveThread(host().client, script({ say: 'Mine' }))
  await own.until('finished')
  const { thread: first, runtimeItems } = await own.history()
  const { id } = runtimeItems.find(({ type }) => type === 'user_message')!
  await own.post('checkpoint-revert', { checkpointItemId: id, operationKey: 'back' })
  const start = (agentKind: string) =>
    host().client.post('/api/threads/start', {
      threadId: own.threadId,
      projectLocation: { kind: 'posix', path: folder },
      agentKind,
      config,
      prompt: script({ say: 'Anew' }),
    })
  await start(PRACTICE_AGENT_KIND)
  await own.until('finished')
  const { thread: second } = await own.history()
  await start('acp-generic:other')
  const ids = [first, second].map(({ sessionRef }) => sessionRef!.providerSessionId)
  // With equal ids, the test would cover only one of the two abandoned sessions.
  expect(new Set(ids).size).toBe(2)
  writeFileSync(file, JSON.stringify(ids.map((each) => earlierSession(each, 'Own', folder))))
  // The file holds just the two abandoned sessions. The empty `unlisted` shows that the agent did
  // answer, so the list is empty because both were left out.
  expect(await list({ fresh: true })).toMatchObject({ sessions: [], unlisted: [] })
})

it('keeps the messages of sub-agents separate from the conversation', async () => {
  const said = (text: string) => ({ content: { type: 'text', text } }) as const
  const state = { state: 'running' } as const
  // The helper never reports an end, so replayToEvents assumes a normal one. The other sub-agent
  // reports a refusal only after the next user message, but its end is collected in advance and
  // applied when the first turn ends.
  const updates: EarlierSession['updates'] = [
    // `opencode run` adds these quotation marks.
    { sessionUpdate: 'user_message_chunk', ...said('"Count"') },
    { sessionUpdate: 'subagent_update', sessionId: 'helper', title: 'Counter', state },
    { sessionUpdate: 'user_message_chunk', ...said('Count all'), bySubAgent: 'helper' },
    { sessionUpdate: 'agent_message_chunk', ...said('Ten'), bySubAgent: 'helper' },
    { sessionUpdate: 'agent_message_chunk', ...said('There are ten.') },
    { sessionUpdate: 'subagent_update', sessionId: 'stuck', title: 'Taster', state },
    { sessionUpdate: 'user_message_chunk', ...said('Thanks') },
    { sessionUpdate: 'subagent_update', sessionId: 'stuck', state: { state: 'idle', stopReason: 'refusal' } },
  ]
  writeFileSync(file, JSON.stringify([{ ...earlierSession('team', 'Count', folder), updates }]))
  // Replaces the cached answer. Otherwise a lookup soon after the previous test would search its
  // list, which lacks this session.
  await list({ fresh: true })
  const threadId = randomUUID()
  await importAs(threadId, 'team', undefined, 'New session - 2026-12-30T18:12:58.013Z')
  const { runtimeItems, thread } = await host().client.get<ThreadSnapshot>(`/api/threads/${threadId}/history`)
  expect(thread.title).toBe('Count')
  // Eight updates become six items: the prompt to the helper and the late end of the other
  // sub-agent add none. The helper's answer has the helper's tool call as its parent, while the
  // main agent's answer has no parent.
  expect(runtimeItems.map(({ type, parentItemId }) => [type, parentItemId])).toEqual([
    ['user_message', undefined],
    ['tool_call', undefined],
    ['assistant_message', runtimeItems[1]!.id],
    ['assistant_message', undefined],
    ['tool_call', undefined],
    ['user_message', undefined],
  ])
  const subAgents = runtimeItems.filter(({ type }) => type === 'tool_call')
  expect(subAgents.map(({ payload }) => payload.subAgentStatus)).toEqual(['completed', 'failed'])
  for (const { payload } of subAgents) expect(payload.subAgentBackground).toBeUndefined()
})
