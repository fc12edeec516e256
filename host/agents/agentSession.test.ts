import { expect, it, vi } from 'vitest'
import { testFolder } from '../git/testRepository.ts'
import { startAgentSession } from './agentSession.ts'

/** An agent whose turn is over when it is handed a message. It says what becomes of that a little later. */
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
])('counts a message that came as the turn ended as read when it is %s: %s', async (outcome, isRead) => {
  const session = await startAgentSession({
    definition: { kind: 'x', label: 'X', command: process.execPath, args: ['-e', ENDS_FIRST, outcome] },
    cwd: testFolder().path,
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
})

/** It says that it has taken up a conversation of which it has nothing left. */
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

it('begins anew where an agent has lost a conversation and notices only at the next message', async () => {
  const takeUp = () =>
    startAgentSession({
      definition: { kind: 'x', label: 'X', command: process.execPath, args: ['-e', TAKES_UP_NOTHING] },
      cwd: testFolder().path,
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
