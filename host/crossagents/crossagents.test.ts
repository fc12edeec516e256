import { existsSync } from 'node:fs'
import { mkdtemp, realpath, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, describe, expect, it } from 'vitest'
import type { AgentStatusReport } from '../../renderer/contracts/records/agents/agentStatusReport.ts'
import type { Project } from '../../renderer/contracts/records/projects/project.ts'
import type { CrewRole } from '../../renderer/contracts/records/threads/threadConfig.ts'
import { DEFAULT_SHARED_SETTINGS } from '../../renderer/contracts/settings/sharedSettings.ts'
import type { ScriptStep } from '../agents/practice/script.ts'
import { PRACTICE_AGENT_KIND } from '../agents/practiceAgent.ts'
import { createToolServer } from '../agentTools/toolServer.ts'
import type { HostContext } from '../hostContext.ts'
import { driveThread, script } from '../testing/driveThread.ts'
import { RUN_PRACTICE_AGENT } from '../testing/startPackageRegistry.ts'
import { startTestHost, type TestHost } from '../testing/startTestHost.ts'
import type { Delegation } from './delegation.ts'

let host: TestHost
let folder: string
let projectId: string
beforeAll(async () => {
  host = await startTestHost()
  folder = await mkdtemp(join(tmpdir(), 'quorvane-crew-'))
  const command = { kind: 'add-existing', path: folder }
  projectId = (await host.client.post<{ project: Project }>('/api/projects/command', command)).project.id
})
afterAll(async () => {
  expect(host.log).toEqual([])
  await host.stop()
  await rm(folder, { recursive: true })
})

const selection = { agentKind: PRACTICE_AGENT_KIND, model: 'quick', effort: 'low' }
const spawn = (...steps: ScriptStep[]): ScriptStep => ({
  crossagents: 'spawn_agent',
  // Many models send empty values instead of leaving out a field.
  input: { role: 'builder', agent: '', model: '', effort: '', prompt: script(...steps) },
})
const wait: ScriptStep = { crossagents: 'wait_for_agent', input: { run_id: 'run-1' } }

async function lead(prompt: string, role: Partial<CrewRole> = {}, approvalPolicy = 'ask') {
  const roles = [{ id: 'builder', label: 'Builder', brief: 'Writes the code.', selection, ...role }]
  const config = { model: 'quick', approvalPolicy, crew: { version: 1, policy: 'crew-only', roles } }
  const thread = await driveThread(host.client, prompt, { projectId, config })
  const items = async () => (await thread.history()).runtimeItems
  return {
    ...thread,
    items,
    run: async () => (await items()).find(({ payload }) => payload.isCrossagent),
    /** What the lead agent itself said. */
    said: async () =>
      (await items())
        .filter(({ type, parentItemId }) => type === 'assistant_message' && !parentItemId)
        .map(({ streams }) => streams.assistant_text)
        .join('\n'),
  }
}

/** Runs a test with a stand-in for OpenCode, which only applies new permissions with its next prompt. */
async function withOpenCode(test: (own: TestHost) => Promise<void>): Promise<void> {
  const agentPath = await mkdtemp(join(tmpdir(), 'quorvane-path-'))
  await writeFile(join(agentPath, 'opencode'), `#!/bin/sh\n${RUN_PRACTICE_AGENT}\n`, { mode: 0o755 })
  const own = await startTestHost({ agentPath })
  try {
    const areFound = async () => {
      const { windows } = await own.client.get<AgentStatusReport>('/api/agent-statuses')
      const isFound = (wanted: string) =>
        windows.some(({ kind, acpSessionEstablished }) => kind === wanted && acpSessionEstablished)
      return isFound('opencode') && isFound(PRACTICE_AGENT_KIND)
    }
    await expect.poll(areFound).toBe(true)
    await test(own)
  } finally {
    await own.stop()
    await rm(agentPath, { recursive: true })
  }
}

describe("a crew's lead", () => {
  it('knows the roles of its crew, and gets the result of its helper', async () => {
    const thread = await lead(script({ echo: true }, spawn({ crossagents: 'list_runs' }), wait))
    await thread.until('finished')
    expect(await thread.said()).toContain('- Builder: Writes the code.')
    expect(await thread.said()).toMatch(/"status":"completed","result":"[^"]*given no crossagents/)
    const run = await thread.run()
    expect(run).toMatchObject({
      state: 'completed',
      payload: { subAgentType: 'Builder', crossagentStatus: 'completed', progress: { effort: 'low' } },
    })
    expect((await thread.items()).filter(({ parentItemId }) => parentItemId === run!.id)).toHaveLength(2)
  })

  it('has its helpers work in the folder to which it has moved', async () => {
    const worktreePath = await realpath(await mkdtemp(join(tmpdir(), 'quorvane-worktree-')))
    const _meta = { claudeCode: { toolName: 'EnterWorktree', toolResponse: { worktreePath } } }
    const updates = [{ sessionUpdate: 'tool_call' as const, toolCallId: 'move', title: 'Move', _meta }]
    const thread = await lead(script({ updates }, spawn({ run: 'touch moved' }), wait), {}, 'bypass')
    await thread.until('finished')
    expect([folder, worktreePath].map((place) => existsSync(join(place, 'moved')))).toEqual([false, true])
    await rm(worktreePath, { recursive: true })
  })

  it("gets a helper's result in the same turn, even if it doesn't wait for the helper", async () => {
    const thread = await lead(script(spawn({ wait: 200 }, { say: 'All built.' })))
    await thread.until('finished')
    expect(await thread.said()).toMatch(/These runs have ended.*All built\./s)
  })

  it('gets the result even of a helper that was started after the turn had ended', async () => {
    const steps = [spawn({ wait: 1000 }, { say: 'All built.' })]
    const thread = await lead(script({ afterwards: 'More.', steps }))
    await expect.poll(thread.said).toContain('"status":"running"')
    await thread.until('working')
    await thread.until('finished')
    // After the tool's answer, the lead agent must have written another message.
    expect(await thread.said()).toMatch(/"status":"running"}\n./)
  })

  it('answers the user while a helper is working', async () => {
    const works = { run: 'until test -e answered; do sleep 0.1; done' }
    const thread = await lead(script(spawn({ say: 'Starting.' }, works, { say: 'All built.' })), {}, 'bypass')
    await expect.poll(async () => (await thread.items()).some(({ parentItemId }) => parentItemId)).toBe(true)
    const input = { prompt: script({ say: 'I hear you.' }), config: { model: 'quick' } }
    await thread.post('steer/set', input)
    await expect.poll(thread.said).toContain('I hear you.')
    expect((await thread.run())?.payload.crossagentStatus).toBeUndefined()
    await writeFile(join(folder, 'answered'), '')
    await thread.until('finished')
    expect(await thread.said()).toMatch(/I hear you\..*These runs have ended.*All built\./s)
  })

  it('warns the user if changed permissions apply only from the next message', async () => {
    await withOpenCode(async (own) => {
      const input = { agent: PRACTICE_AGENT_KIND, prompt: script({ say: 'Starting.' }, { silence: true }) }
      const config = { model: 'quick', approvalPolicy: 'ask' }
      const prompt = script({ crossagents: 'spawn_agent', input })
      const thread = await driveThread(own.client, prompt, { agentKind: 'opencode', config })
      const items = async () => (await thread.history()).runtimeItems
      const isWarned = async () =>
        (await items()).some(({ type, payload }) => type === 'error' && payload.message !== '')
      const permit = (approvalPolicy: string) =>
        thread.post('command', { kind: 'set-permissions', permissions: { approvalPolicy } })
      await expect.poll(async () => (await items()).some(({ parentItemId }) => parentItemId)).toBe(true)
      await permit('bypass')
      await expect.poll(isWarned).toBe(true)
      await thread.post('steer/set', { prompt: script({ say: 'I hear you.' }, { silence: true }), config })
      await expect.poll(async () => (await thread.lines()).includes('agent: I hear you.')).toBe(true)
      expect(await isWarned()).toBe(false)
      await permit('ask')
      await expect.poll(isWarned).toBe(true)
    })
  })

  it('stops waiting for its helper when the user sends a message', async () => {
    const thread = await lead(script(spawn({ silence: true }), { listen: 10 }, wait, { wait: 60_000 }))
    const isWaiting = async () =>
      (await thread.items()).some(
        ({ payload, state }) => payload.name === 'mcp__crossagents__wait_for_agent' && state !== 'completed',
      )
    await expect.poll(isWaiting).toBe(true)
    await thread.post('steer/set', { prompt: 'Hurry', config: { model: 'quick' } })
    // The lead agent gets this status twice: from `spawn_agent` and from `wait_for_agent`.
    await expect.poll(async () => (await thread.said()).match(/"status":"running"/g)).toHaveLength(2)
    await thread.post('close')
  })

  it('can only use the roles of its crew, and only within their limits', async () => {
    const stranger = { crossagents: 'spawn_agent', input: { agent: PRACTICE_AGENT_KIND, prompt: 'files' } }
    const cancel = { crossagents: 'cancel', input: { run_id: 'run-1' } }
    const thread = await lead(script(stranger, spawn({ wait: 60_000 }), spawn(), cancel))
    await thread.until('finished')
    expect(await thread.said()).toMatch(
      /Name a role of your crew: Builder.*can work on 1 at once.*"cancelled"/s,
    )
  })

  it('gets a helper with the fallback model if the first choice for its role cannot start', async () => {
    const steer = {
      crossagents: 'steer_agent',
      input: { run_id: 'run-1', message: script({ say: 'Turned.' }) },
    }
    const role = { selection: { agentKind: 'gone', model: 'x' }, fallbacks: [selection] }
    const thread = await lead(script(spawn({ wait: 2000 }), steer, wait), role)
    await thread.until('finished')
    expect((await thread.run())?.payload).toMatchObject({ crossagentStatus: 'completed', result: 'Turned.' })
  })

  const push = {
    sessionUpdate: 'tool_call' as const,
    toolCallId: 'push',
    title: 'git push -q',
    kind: 'execute' as const,
    status: 'completed' as const,
    rawOutput: '',
  }
  it.each<[string, ScriptStep[], string]>([
    [
      'restarts a failed helper with the fallback model if its only message was an error',
      [{ say: 'API Error: No network' }],
      'steady',
    ],
    [
      "restarts a failed helper with the fallback model if the helper's login has expired",
      [{ say: 'API Error: 401 Token has expired' }, { signIn: true }],
      'steady',
    ],
    ['does not restart a failed helper that had already run a command', [{ updates: [push] }], 'quick'],
  ])('%s', async (_name, steps, model) => {
    const failing = spawn(...steps, { fail: 'API Error: No network' })
    const role = { fallbacks: [{ ...selection, model: 'steady' }] }
    const thread = await lead(script(failing, wait), role)
    await thread.until('finished')
    expect((await thread.run())?.payload).toMatchObject({ progress: { model } })
  })

  it('is told when a helper crashes', async () => {
    const thread = await lead(script(spawn({ say: 'Starting.' }, { crash: 3 }), wait))
    await thread.until('finished')
    expect(await thread.said()).toContain('"status":"failed"')
  })
})

it('a thread fails when its lead agent crashes while waiting for a helper', async () => {
  const thread = await lead(script(spawn({ silence: true }), { afterwards: '', crash: 3 }))
  await thread.until('error')
  expect((await thread.history()).thread.errorMessage).toContain('exit code 3')
  expect((await thread.run())?.payload.crossagentStatus).toBe('cancelled')
})

describe('a helper in a crew', () => {
  it('asks the user under its own name, and its question disappears when the thread is stopped', async () => {
    const thread = await lead('delegate edit asked.md')
    await thread.until('needs_approval')
    const request = (await thread.items()).find(({ type }) => type === 'pending_request')
    expect(request?.payload.payload).toMatchObject({
      summary: expect.stringMatching(/^Builder: /),
      asker: 'Builder',
    })
    await thread.post('interrupt')
    await thread.until('finished')
    expect((await thread.run())?.payload.crossagentStatus).toBe('cancelled')
    expect((await thread.items()).filter(({ state }) => state !== 'completed')).toEqual([])
    expect(existsSync(join(folder, 'asked.md'))).toBe(false)
  })

  it('tells its lead when it stopped because the user refused a step', async () => {
    const thread = await lead(script(spawn({ ask: 'May I?' }, { stop: 'cancelled' }), wait))
    await thread.until('needs_approval')
    await thread.answer('reject')
    await thread.until('finished')
    expect(await thread.said()).toContain('not allowed to take a step')
  })

  it.each([
    ['edits files without asking if its thread has full access', undefined, true],
    ['edits no files if its role forbids that, even if its thread has full access', true as const, false],
  ])('%s', async (_name, noEdits, isWritten) => {
    const thread = await lead(`delegate edit ${isWritten}.md`, { noEdits }, 'bypass')
    await thread.until('finished')
    expect(existsSync(join(folder, `${isWritten}.md`))).toBe(isWritten)
  })

  it("asks for permission once the user withdraws the thread's full access", async () => {
    const thread = await lead(
      script(spawn({ say: 'Starting.' }, { wait: 2000 }, { ask: 'May I?' }), wait),
      {},
      'bypass',
    )
    await expect.poll(async () => (await thread.items()).some(({ parentItemId }) => parentItemId)).toBe(true)
    await thread.post('command', { kind: 'set-permissions', permissions: { approvalPolicy: 'ask' } })
    await thread.until('needs_approval')
    await thread.post('close')
  })

  it('is named in a warning when it keeps permissions that were withdrawn', async () => {
    await withOpenCode(async (own) => {
      const input = { agent: 'opencode', prompt: script({ say: 'Starting.' }, { silence: true }) }
      const thread = await driveThread(
        own.client,
        script({ ask: 'May I?' }, { crossagents: 'spawn_agent', input }, wait),
        { config: { model: 'quick', approvalPolicy: 'ask' } },
      )
      const permit = (approvalPolicy: string) =>
        thread.post('command', { kind: 'set-permissions', permissions: { approvalPolicy } })
      await thread.until('needs_approval')
      await permit('bypass')
      await thread.answer('allow')
      const items = async () => (await thread.history()).runtimeItems
      await expect.poll(async () => (await items()).some(({ parentItemId }) => parentItemId)).toBe(true)
      await permit('ask')
      const told = async () => (await items()).find(({ type }) => type === 'error')?.payload.message
      await expect.poll(told).toMatch(/^OpenCode keeps the earlier permissions/)
    })
  })

  it('is cancelled when its thread is closed', async () => {
    const thread = await lead(script(spawn({ say: 'Starting.' }, { silence: true })))
    await expect.poll(async () => (await thread.items()).some(({ parentItemId }) => parentItemId)).toBe(true)
    await thread.post('close')
    expect((await thread.run())?.payload.crossagentStatus).toBe('cancelled')
  })
})

it('the tool server accepts only tokens of running conversations, and omits tools that are disabled', async () => {
  let settings = DEFAULT_SHARED_SETTINGS
  const server = createToolServer({
    appVersion: '1',
    settings: { read: () => settings },
  } as HostContext)
  const closing = new AbortController()
  const [entry] = await server.admit({ crossagents: { closed: closing.signal } as Delegation })
  if (!entry || !('url' in entry)) throw new Error('Not reached over HTTP.')
  const ask = (authorization: string) => {
    const headers = {
      authorization,
      'content-type': 'application/json',
      accept: 'application/json, text/event-stream',
    }
    const body = JSON.stringify({ jsonrpc: '2.0', id: 1, method: 'tools/list' })
    return fetch(entry.url, { method: 'POST', headers, body })
  }
  const statusFor = async (authorization: string) => (await ask(authorization)).status
  const token = entry.headers[0]!.value
  expect([await statusFor(token), await statusFor(''), await statusFor(`${token}x`)]).toEqual([200, 401, 401])
  expect(await (await ask(token)).text()).toContain('spawn_agent')
  settings = { ...settings, disabledBuiltInMcpServers: { crossagents: true } }
  expect(await (await ask(token)).text()).not.toContain('spawn_agent')
  closing.abort()
  expect(await statusFor(token)).toBe(401)
  await server.close()
})
