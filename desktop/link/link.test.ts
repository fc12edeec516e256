import { once } from 'node:events'
import { expect, it, onTestFinished } from 'vitest'
import { WebSocket } from 'ws'
import { decodeLinkMessage, encodeLinkMessage } from './linkMessage.ts'
import { listenForLinks } from './listenForLinks.ts'

const ORIGIN = 'http://127.0.0.1:4780'
const DEVELOPER_TOOLS = 'devtools://devtools'

it('transmits binary data at any depth of a message, without changing the original', () => {
  const argument = {
    text: 'ü\0',
    list: [1, { data: Uint8Array.of(1, 2, 3).subarray(1) }],
    none: new Uint8Array(),
  }
  const message = { kind: 'call', id: 1, name: 'save', argument } as const
  expect(decodeLinkMessage(encodeLinkMessage(message))).toEqual(message)
})

it('refuses a message that would write binary data into a prototype', () => {
  const header = Buffer.from(JSON.stringify([{}, [{ path: ['__proto__', 'polluted'], length: 0 }]]))
  expect(() => decodeLinkMessage(Buffer.concat([Buffer.of(0, 0, 0, header.length), header]))).toThrow(
    'no place',
  )
})

it('accepts a window only with our origin and its own secret, which also identifies the window', async () => {
  const links = await listenForLinks(ORIGIN)
  onTestFinished(() => links.close())
  const linked: string[] = []
  const [main, other] = ['main', 'other'].map((name) => links.admit(() => linked.push(name)))
  const tools = links.admit(() => linked.push('tools'), 'developer-tools')
  const attempt = (origin: string | undefined, secret?: string, path = '') => {
    const socket = new WebSocket(links.address + path, secret, { origin })
    return once(socket, 'open').then(
      () => (socket.close(), 'let in'),
      (error: Error) => error.message,
    )
  }

  expect(await attempt(ORIGIN, other!.secret)).toBe('let in')
  other!.revoke()
  for (const [origin, secret, path] of [
    [ORIGIN, other!.secret],
    [ORIGIN, 'guessed'],
    [ORIGIN, undefined],
    ['http://127.0.0.1:3000', main!.secret],
    ['null', main!.secret],
    [undefined, main!.secret],
    [ORIGIN, tools.secret],
    [ORIGIN, undefined, `/${tools.secret}`],
    [DEVELOPER_TOOLS, main!.secret, `/${main!.secret}`],
    [DEVELOPER_TOOLS, undefined, '/guessed'],
  ]) {
    expect(await attempt(origin, secret, path)).toContain('401')
  }
  expect(await attempt(DEVELOPER_TOOLS, undefined, `/${tools.secret}`)).toBe('let in')
  expect(linked).toEqual(['other', 'tools'])
})
