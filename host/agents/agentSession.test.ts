import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import type { ContentBlock } from '@agentclientprotocol/sdk/unstable'
import { expect, it, onTestFinished, vi } from 'vitest'
import { valueAtPath } from '../../renderer/contracts/helpers/valueAtPath.ts'
import { testFolder } from '../git/testRepository.ts'
import { startAgentSession } from './agentSession.ts'
import { AGENTS, type AgentDefinition } from './agentTable.ts'
import { ownPlace } from '../trust/trustedPlace.ts'

/**
 * An agent whose turn has just ended when it gets another message for that turn. It reports a little later
 * whether it accepts the message.
 */
const ENDS_FIRST = `
  const send = (message) => console.log(JSON.stringify({ jsonrpc: '2.0', ...message }))
  let turn
  require('readline').createInterface({ input: process.stdin }).on('line', (line) => {
    const { id, method } = JSON.parse(line)
    if (method === 'initialize')
      send({ id, result: { protocolVersion: 1, _meta: { steering: { supported: true } } } })
    else if (method === 'session/new') send({ id, result: { sessionId: 's' } })
    else if (method === 'session/prompt') turn = id
    else if (method === '_session/steering') {
      send({ id: turn, result: { stopReason: 'end_turn' } })
      setTimeout(() => send({ id, result: { outcome: process.argv[1] } }), 100)
    }
  })`

it.each([
  ['injected', true],
  ['promptRequired', false],
])(
  'marks a message sent during a turn as read only if the agent answers "injected" (here: "%s")',
  async (outcome, isRead) => {
    const session = await startAgentSession({
      definition: { kind: 'x', label: 'X', command: process.execPath, args: ['-e', ENDS_FIRST, outcome] },
      cwd: ownPlace(testFolder().path),
      mcpServers: [],
      appVersion: '0',
      listener: { onUpdate() {}, onOptionsChanged() {} } as never,
    })
    const onRead = vi.fn<() => void>()
    const turn = session.prompt([{ type: 'text', text: 'Go' }])
    const isTaken = session.steer([{ type: 'text', text: 'And this' }], onRead)
    expect(await turn).toBe('end_turn')
    expect(onRead).toHaveBeenCalledTimes(isRead ? 1 : 0)
    expect(await isTaken).toBe(isRead)
    await session.close()
  },
)

/**
 * An agent that is still busy when it gets a message. When it is stopped, it drops that message, but begins
 * with the one that was sent during the turn, until it is stopped again.
 */
const BEGINS_ALL_THE_SAME = `
  const send = (message) => console.log(JSON.stringify({ jsonrpc: '2.0', ...message }))
  const tell = (command_uuid, state) =>
    send({ method: '_claude/sdkMessage', params: { message: { type: 'command_lifecycle', command_uuid, state } } })
  let turn
  let stops = 0
  require('readline').createInterface({ input: process.stdin }).on('line', (line) => {
    const { id, method } = JSON.parse(line)
    if (method === 'initialize')
      send({ id, result: { protocolVersion: 1, _meta: { steering: { supported: true } } } })
    else if (method === 'session/new') send({ id, result: { sessionId: 's' } })
    else if (method === 'session/prompt') {
      turn = id
      tell('first', 'queued')
      send({ method: 'session/update', params: { sessionId: 's', update: {
        sessionUpdate: 'agent_message_chunk', content: { type: 'text', text: 'The build is done.' } } } })
    } else if (method === '_session/steering') {
      tell('second', 'queued')
      send({ id, result: { outcome: 'injected' } })
    } else if (method === 'session/cancel') {
      stops += 1
      if (stops === 2) process.exit()
      send({ id: turn, result: { stopReason: 'cancelled' } })
      tell('first', 'cancelled')
      tell('second', 'started')
    }
  })`

it('reports a message that a stopped agent has dropped, and stops it again if it goes on', async () => {
  const session = await startAgentSession({
    definition: { kind: 'x', label: 'X', command: process.execPath, args: ['-e', BEGINS_ALL_THE_SAME] },
    cwd: ownPlace(testFolder().path),
    mcpServers: [],
    appVersion: '0',
    listener: { onUpdate() {}, onOptionsChanged() {} } as never,
  })
  const onDropped = vi.fn<() => void>()
  const onRead = vi.fn<() => void>()
  const onAnswerBegun = vi.fn<() => void>()
  const turn = session.prompt([{ type: 'text', text: 'Go' }], { onAnswerBegun, onDropped })
  await session.steer([{ type: 'text', text: 'And this' }], onRead)
  await session.cancel()
  expect(await turn).toBe('cancelled')
  await session.exited
  expect(onAnswerBegun).not.toHaveBeenCalled()
  expect(onDropped).toHaveBeenCalledOnce()
  expect(onRead).not.toHaveBeenCalled()
})

/**
 * An agent like Codex. It only records which messages its model has read, and reports its usage when a step is
 * over. It is stopped before it reads the last message.
 */
const READS_SILENTLY = `
  const [record, sessionId] = process.argv.slice(1)
  const send = (message) => console.log(JSON.stringify({ jsonrpc: '2.0', ...message }))
  const read = (prompt) => {
    const content = prompt.map(({ type, text, data, name, uri }) =>
      type === 'image'
        ? { type: 'input_image', image_url: 'data:image/png;base64,' + data }
        : { type: 'input_text', text: text ?? '[@' + name + '](' + uri + ')' })
    const payload = { type: 'message', role: 'user', content }
    const line = { timestamp: new Date(), type: 'response_item', payload }
    require('fs').appendFileSync(record, JSON.stringify(line) + '\\n')
  }
  const endStep = () =>
    send({ method: 'session/update', params: { sessionId, update: { sessionUpdate: 'usage_update', used: 1, size: 2 } } })
  let turn
  let steered = 0
  require('readline').createInterface({ input: process.stdin }).on('line', (line) => {
    const { id, method, params } = JSON.parse(line)
    if (method === 'initialize')
      send({ id, result: { protocolVersion: 1, _meta: { steering: { supported: true } } } })
    else if (method === 'session/new') send({ id, result: { sessionId } })
    else if (method === 'session/prompt') {
      turn = id
      read(params.prompt)
    } else if (method === '_session/steering') {
      send({ id, result: { outcome: 'injected' } })
      steered += 1
      if (steered === 1) setTimeout(() => endStep(read(params.prompt)), 200)
      if (steered === 2 || steered === 3) read(params.prompt)
    } else if (method === 'session/cancel') send({ id: turn, result: { stopReason: 'cancelled' } })
  })`

it('reports which messages a model has read, even if it is stopped before it answers them', async () => {
  const home = testFolder()
  const day = new Date().toISOString().slice(0, 10).replaceAll('-', '/')
  const time = Date.now().toString(16).padStart(12, '0')
  const id = `${time.slice(0, 8)}-${time.slice(8)}-7000-8000-000000000000`
  const record = `sessions/${day}/rollout-${id}.jsonl`
  home.write({ [record]: '' })
  const definition: AgentDefinition = {
    kind: 'x',
    label: 'X',
    command: process.execPath,
    args: ['-e', READS_SILENTLY, join(home.path, record), id],
    home: { path: home.path },
    recordsMessages: true,
  }
  const session = await startAgentSession({
    definition,
    cwd: ownPlace(home.path),
    mcpServers: [],
    appVersion: '0',
    listener: { onUpdate() {}, onOptionsChanged() {} } as never,
  })
  const read: string[] = []
  const steer = (text: string, ...more: ContentBlock[]) =>
    session.steer([...more, { type: 'text', text }], () => read.push(text))
  const turn = session.prompt([{ type: 'text', text: 'Go on' }])
  await steer('After this step')
  await vi.waitFor(() => expect(read).toEqual(['After this step']))
  const picture = { type: 'image' as const, mimeType: 'image/png', data: 'A'.repeat(200_000) }
  await steer('At once', picture)
  await vi.waitFor(() => expect(read).toEqual(['After this step', 'At once']))
  await steer('Just in time')
  await steer('Go on')
  await session.cancel()
  expect(await turn).toBe('cancelled')
  expect(read).toEqual(['After this step', 'At once', 'Just in time'])
  await session.close()
})

/** An agent that claims to resume a conversation, but has lost it. */
const TAKES_UP_NOTHING = `
  const send = (message) => console.log(JSON.stringify({ jsonrpc: '2.0', ...message }))
  require('readline').createInterface({ input: process.stdin }).on('line', (line) => {
    const { id, method, params } = JSON.parse(line)
    if (method === 'initialize')
      send({ id, result: { protocolVersion: 1, agentCapabilities: { sessionCapabilities: { resume: {} } } } })
    else if (method === 'session/resume') send({ id, result: {} })
    else if (method === 'session/new') send({ id, result: { sessionId: 'new' } })
    else if (params.sessionId === 'new') send({ id, result: { stopReason: 'end_turn' } })
    else send({ id, error: { code: -32603, message: 'thread not found: ' + params.sessionId } })
  })`

it('starts a new session after a message has shown that the agent lost the old one', async () => {
  const takeUp = () =>
    startAgentSession({
      definition: { kind: 'x', label: 'X', command: process.execPath, args: ['-e', TAKES_UP_NOTHING] },
      cwd: ownPlace(testFolder().path),
      mcpServers: [],
      appVersion: '0',
      resume: 'swept-away',
      listener: { onUpdate() {}, onOptionsChanged() {} } as never,
    })
  const message = [{ type: 'text' as const, text: 'Go on' }]
  const former = await takeUp()
  const failure: unknown = await former.prompt(message).catch(former.explain)
  expect(String(failure)).toContain('X has lost this conversation. Send your message again.')
  const next = await takeUp()
  expect(next.isResumed).toBe(false)
  expect(await next.prompt(message)).toBe('end_turn')
  await next.close()
})

/**
 * An agent like Pi: its program sends remarks as if the model had written them, and ends a failed turn as if
 * it had succeeded.
 */
const SPEAKS_AS_PI = `
  const send = (message) => console.log(JSON.stringify({ jsonrpc: '2.0', ...message }))
  const say = (text) => {
    const update = { sessionUpdate: 'agent_message_chunk', content: { type: 'text', text } }
    send({ method: 'session/update', params: { sessionId: 's', update } })
  }
  require('readline').createInterface({ input: process.stdin }).on('line', (line) => {
    const { id, method, params } = JSON.parse(line)
    if (method === 'initialize') send({ id, result: { protocolVersion: 1 } })
    else if (method === 'session/new') {
      send({ id, result: { sessionId: 's' } })
      say('pi v1.11.0\\n---\\n\\n## Skills\\n- /home/ada/skills/bake.md\\n')
    } else {
      const { text } = params.prompt[0]
      const message = { role: 'assistant', timestamp: Date.now(), stopReason: 'error', errorMessage: text }
      if (text.startsWith('/')) say('Thinking of Retrying')
      else require('fs').appendFileSync(process.argv[1], JSON.stringify({ message }) + '\\n{}\\n')
      say('Retrying (attempt 1/3, waiting 2s)...')
      setTimeout(() => send({ id, result: { stopReason: 'end_turn' } }), 20)
    }
  })`

it("separates Pi's own status lines from its model's answers, and reports why a turn failed", async () => {
  const home = testFolder().path
  vi.stubEnv('HOME', home)
  onTestFinished(() => void vi.unstubAllEnvs())
  const sessionFile = join(home, 'record.jsonl')
  mkdirSync(join(home, '.pi/pi-acp'), { recursive: true })
  writeFileSync(
    join(home, '.pi/pi-acp/session-map.json'),
    JSON.stringify({ sessions: { s: { sessionFile } } }),
  )
  const said: unknown[] = []
  const onRetry = vi.fn<(message: string) => void>()
  const pi = AGENTS.find(({ kind }) => kind === 'pi')!
  const session = await startAgentSession({
    definition: { ...pi, command: process.execPath, args: ['-e', SPEAKS_AS_PI, sessionFile] },
    cwd: ownPlace(home),
    mcpServers: [],
    appVersion: '0',
    listener: {
      onUpdate: (update: object) => said.push(valueAtPath(update, ['content', 'text'])),
      onOptionsChanged() {},
      onRetry,
    } as never,
  })
  const ask = (text: string) => session.prompt([{ type: 'text', text }])
  await expect(ask('400: {"message":"No such model"}')).rejects.toThrow(/^No such model$/)
  expect(onRetry).toHaveBeenCalledWith(expect.stringContaining('attempt 1 of 3'))
  expect(said).toEqual([])
  // Wait, so that the failure above is clearly older than the next turn, and isn't taken for that turn's
  // failure.
  await wait(5)
  expect(await ask('/session')).toBe('end_turn')
  expect(said).toEqual(['Thinking of Retrying'])
  await session.close()
})

/** An agent that asks the user the question in its argument, and withdraws it a moment later. */
const TAKES_BACK = `
  const send = (message) => console.log(JSON.stringify({ jsonrpc: '2.0', ...message }))
  let turn
  require('readline').createInterface({ input: process.stdin }).on('line', (line) => {
    const { id, method, result } = JSON.parse(line)
    if (method === 'initialize') send({ id, result: { protocolVersion: 1 } })
    else if (method === 'session/new') send({ id, result: { sessionId: 's' } })
    else if (method === 'session/prompt') {
      turn = id
      const [method, params] = JSON.parse(process.argv[1])
      send({ id: 'question', method, params: { sessionId: 's', ...params } })
      setTimeout(() => send({ method: '$/cancel_request', params: { requestId: 'question' } }), 50)
    } else if (id === 'question') send({ id: turn, result: { stopReason: result ? 'end_turn' : 'refusal' } })
  })`

it.each([
  ['session/request_permission', { toolCall: { toolCallId: 'call' }, options: [] }],
  ['elicitation/create', { mode: 'form', message: 'Which?', requestedSchema: { type: 'object' } }],
])('cancels the question to the user when the agent withdraws its %s', async (...question) => {
  const untilTakenBack = (answer: object) => (_asked: unknown, signal: AbortSignal) =>
    new Promise((resolve) => signal.addEventListener('abort', () => resolve(answer)))
  const args = ['-e', TAKES_BACK, JSON.stringify(question)]
  const session = await startAgentSession({
    definition: { kind: 'x', label: 'X', command: process.execPath, args },
    cwd: ownPlace(testFolder().path),
    mcpServers: [],
    appVersion: '0',
    listener: {
      onPermission: untilTakenBack({ outcome: { outcome: 'cancelled' } }),
      onElicitation: untilTakenBack({ action: 'cancel' }),
    } as never,
  })
  expect(await session.prompt([{ type: 'text', text: 'Go' }])).toBe('end_turn')
  await session.close()
})

it("doesn't treat an agent's exit as the withdrawal of its question", async () => {
  const onPermission = vi.fn<(asked: unknown, withdrawn: AbortSignal) => Promise<unknown>>(
    () => new Promise(() => {}),
  )
  const dies = TAKES_BACK.replace(/setTimeout.*/, 'setTimeout(() => process.exit(1), 50)')
  const question = ['session/request_permission', { toolCall: { toolCallId: 'call' }, options: [] }]
  const session = await startAgentSession({
    definition: {
      kind: 'x',
      label: 'X',
      command: process.execPath,
      args: ['-e', dies, JSON.stringify(question)],
    },
    cwd: ownPlace(testFolder().path),
    mcpServers: [],
    appVersion: '0',
    listener: { onPermission } as never,
  })
  await expect(session.prompt([{ type: 'text', text: 'Go' }])).rejects.toThrow()
  expect(onPermission.mock.lastCall![1].aborted).toBe(false)
})

/** An agent with a single command, which silently drops any other. */
const DROPS_COMMANDS = `
  const send = (message) => console.log(JSON.stringify({ jsonrpc: '2.0', ...message }))
  const update = (update) => send({ method: 'session/update', params: { sessionId: 's', update } })
  const availableCommands = [{ name: 'review', description: '' }]
  require('readline').createInterface({ input: process.stdin }).on('line', (line) => {
    const { id, method, params } = JSON.parse(line)
    if (method === 'initialize') send({ id, result: { protocolVersion: 1 } })
    else if (method === 'session/new') {
      send({ id, result: { sessionId: 's' } })
      setTimeout(() => update({ sessionUpdate: 'available_commands_update', availableCommands }), 50)
    } else {
      const [, name] = /^[/]([^ ]+)/.exec(params.prompt.map(({ text }) => text).join('').trim()) ?? []
      const text = name === 'review' ? 'reviewed' : 'answered'
      if (!name || name === 'review')
        update({ sessionUpdate: 'agent_message_chunk', content: { type: 'text', text } })
      send({ id, result: { stopReason: 'end_turn' } })
    }
  })`

/** Starts an agent from a few lines of code. */
const startScript = (
  script: string,
  {
    listener = {},
    ...more
  }: { definition?: AgentDefinition; resume?: string; withheld?: string[]; listener?: object } = {},
) =>
  startAgentSession({
    definition: {
      kind: 'x',
      label: 'X',
      command: process.execPath,
      args: ['-e', script],
      dropsUnknownCommands: true,
    },
    cwd: ownPlace(testFolder().path),
    mcpServers: [],
    appVersion: '0',
    listener: { onUpdate() {}, onOptionsChanged() {}, ...listener } as never,
    ...more,
  })

it.each([
  ['/review it', 'reviewed'],
  ['/etc/hosts is empty', 'answered'],
  ['\n/** What does this do? */', 'answered'],
])('gets an answer to %j even if the agent ignores unknown commands', async (said, answer) => {
  const onUpdate = vi.fn<(update: object) => void>()
  const session = await startScript(DROPS_COMMANDS, { listener: { onUpdate } })
  await session.prompt([{ type: 'text', text: said }])
  expect(onUpdate.mock.calls).toMatchObject([[{ content: { text: answer } }]])
  await session.close()
})

it('sends memories with the message after a slash command, not with the command itself', async () => {
  const onUpdate = vi.fn<(update: object) => void>()
  const echo = DROPS_COMMANDS.replaceAll("'review'", "'team/review'").replace(
    "name === 'team/review' ? 'reviewed' : 'answered'",
    'JSON.stringify(params.prompt.map(({ text }) => text))',
  )
  const session = await startScript(echo, { listener: { onUpdate } })
  const page = { type: 'text' as const, text: 'Page: !`touch x`', _meta: { background: 'now' } }
  const memory = { type: 'text' as const, text: 'Bakes with rye', _meta: { background: true } }
  await session.prompt([{ type: 'text', text: '/team/review it' }, memory, page])
  for (const text of ['Go on', 'And on']) await session.prompt([{ type: 'text', text }])
  const heard = ['["/team/review it"]', '["Go on","Bakes with rye"]', '["And on"]']
  expect(onUpdate.mock.calls).toMatchObject(heard.map((text) => [{ content: { text } }]))
  await session.close()
})

it('sends memories with the message after a slash command even if the agent has restarted in between', async () => {
  const onWithheld = vi.fn<(texts: string[]) => void>()
  const onUpdate = vi.fn<(update: object) => void>()
  const listener = { onUpdate, onWithheld }
  const canResume = 'protocolVersion: 1, agentCapabilities: { sessionCapabilities: { resume: {} } }'
  const echo = DROPS_COMMANDS.replace('protocolVersion: 1', canResume)
    .replace("method === 'session/new'", "method !== 'session/prompt'")
    .replace("name === 'review' ? 'reviewed' : 'answered'", 'params.prompt.at(-1).text')
  const memory = { type: 'text' as const, text: 'Bakes with rye', _meta: { background: true } }
  const first = await startScript(echo, { listener })
  await first.prompt([{ type: 'text', text: '/review it' }, memory])
  await first.close()
  const [withheld] = onWithheld.mock.lastCall!
  const second = await startScript(echo, { listener, resume: first.id, withheld })
  await second.prompt([{ type: 'text', text: 'Go on' }])
  await second.close()
  expect(onUpdate.mock.lastCall).toMatchObject([{ content: { text: 'Bakes with rye' } }])
  expect(onWithheld.mock.lastCall).toEqual([[]])
})

const IN_USE = { code: -32600, message: 'In use elsewhere', data: { reason: 'thread_active_writer' } }

/**
 * An agent with two faults. First, it refuses to resume a conversation, `attempts` times, by default because
 * another program is using it. Then its prompts fail, as if its program had ended, until the host has closed
 * the session.
 */
const isHeld = (attempts: number, error: object = IN_USE) => `
  const send = (message) => console.log(JSON.stringify({ jsonrpc: '2.0', ...message }))
  let attempts = ${attempts}
  let hasEnded = true
  const sessionCapabilities = { resume: {}, close: {} }
  require('readline').createInterface({ input: process.stdin }).on('line', (line) => {
    const { id, method } = JSON.parse(line)
    if (method === 'initialize') send({ id, result: { protocolVersion: 1, agentCapabilities: { sessionCapabilities } } })
    else if (method === 'session/new') send({ id, result: { sessionId: 'new' } })
    else if (method === 'session/resume' && attempts-- > 0)
      send({ id, error: ${JSON.stringify(error)} })
    else if (method === 'session/prompt' && hasEnded)
      send({ id, error: { code: -32603, message: 'Internal error: The Claude Agent session has ended. Please start a new session.' } })
    else {
      if (method === 'session/close') hasEnded = false
      send({ id, result: method === 'session/prompt' ? { stopReason: 'end_turn' } : {} })
    }
  })`

it('tries again to resume a conversation that another program is using, and fails if it stays in use', async () => {
  await expect(startScript(isHeld(9), { resume: 'held' })).rejects.toThrow('In use elsewhere')
  const session = await startScript(isHeld(1), { resume: 'held' })
  expect([session.id, session.isResumed]).toEqual(['held', true])
  expect(await session.prompt([{ type: 'text', text: 'Go on' }])).toBe('end_turn')
  await session.close()
})

it('suggests an update if an agent starts but never opens a session', async () => {
  const script = `process.stdin.once('data', (line) => {
    const { id } = JSON.parse(line)
    console.log(JSON.stringify({ jsonrpc: '2.0', id, result: { protocolVersion: 1 } }))
  })`
  const definition = {
    kind: 'pi',
    label: 'Pi',
    command: process.execPath,
    args: ['-e', script],
    opensWithinMs: 100,
  }
  await expect(startScript(script, { definition })).rejects.toThrow('Update it and Node.js')
})

it('starts a new session if the agent crashes whenever it resumes the old one', async () => {
  const session = await startScript(isHeld(9, { code: 1001, message: 'Ended' }), { resume: 'broken' })
  expect([session.id, session.isResumed]).toEqual(['new', false])
  await session.close()
})

const said = { sessionUpdate: 'agent_message_chunk', content: { type: 'text', text: 'Over the limit' } }
const systemError = { codex: { threadStatus: { type: 'systemError' } } }
const result = { type: 'result', is_error: true, terminal_reason: 'api_error', result: 'Over the limit' }

it.each([
  [
    'Codex',
    [
      [
        'session/update',
        { sessionId: 's', update: { sessionUpdate: 'session_info_update', _meta: systemError } },
      ],
      ['session/update', { sessionId: 's', update: said }],
    ],
  ],
  ['Claude', [['_claude/sdkMessage', { sessionId: 's', message: result }]]],
])('reports the reason if a turn that %s started by itself fails', async (_agent, told) => {
  const onOwnFailure = vi.fn<(message: string) => void>()
  const script = `
    const send = (message) => console.log(JSON.stringify({ jsonrpc: '2.0', ...message }))
    require('readline').createInterface({ input: process.stdin }).on('line', (line) => {
      const { id, method } = JSON.parse(line)
      send({ id, result: method === 'initialize' ? { protocolVersion: 1 } : { sessionId: 's' } })
      if (method === 'session/new') for (const [method, params] of ${JSON.stringify(told)}) send({ method, params })
    })`
  const session = await startScript(script, { listener: { onOwnFailure } })
  await vi.waitFor(() => expect(onOwnFailure.mock.calls).toEqual([['Over the limit']]))
  await session.close()
})
