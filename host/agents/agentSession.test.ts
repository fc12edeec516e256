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
