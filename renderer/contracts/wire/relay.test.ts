import { expect, it } from 'vitest'
import {
  encodeRelayBinaryFrame,
  isValidRelayChannelId,
  parseRelayServerPath,
  RelayHostMessageSchema,
  RelayServerMessageSchema,
} from './relay.ts'

it.each([
  ['/s/abc', { serverId: 'abc', path: '/' }],
  ['/s/abc/', { serverId: 'abc', path: '/' }],
  ['/s/a%20b/x/y', { serverId: 'a b', path: '/x/y' }],
  ['/s/%2F', { serverId: '/', path: '/' }],
  ['/s//x', null],
  ['/s/', null],
  ['/other/abc', null],
  ['/s/%E0%A4%A', null],
])('reads the relay path %s as %j', (path, expected) => {
  expect(parseRelayServerPath(path)).toEqual(expected)
})

it('puts the channel id before binary data, and rejects invalid ids', () => {
  expect([...encodeRelayBinaryFrame('a', Uint8Array.of(7, 8))]).toEqual([1, 0, 1, 97, 7, 8])
  const valid = ['a'.repeat(128), '\uFEFFa'].filter(isValidRelayChannelId)
  const invalid = ['', 'a'.repeat(129), '€'.repeat(43), '\uD800'].filter(isValidRelayChannelId)
  expect([valid.length, invalid]).toEqual([2, []])
  expect(() => encodeRelayBinaryFrame('', new Uint8Array())).toThrow('Invalid relay binary channel id.')
})

const register = { t: 'register', protocolVersion: 3, serverId: 's', secret: 'x' }
const registered = { t: 'registered', serverId: 's', publicUrl: 'https://relay.test/s/s' }
const forwardId = '0c8f3a52-5d3b-4a17-9a52-7b0f3f3c9e11'
const request = { t: 'req', id: '1', method: 'GET', path: '/', headers: {} }
const origin = 'https://a.relay.test'

it.each([
  [register, true],
  [{ ...register, protocolVersion: 2 }, false],
  [{ ...register, originSecret: 'x'.repeat(42) + 'A' }, true],
  [{ ...register, originSecret: 'x'.repeat(42) + 'B' }, false],
  [{ t: 'res', id: '1', status: 599, headers: {}, body: '' }, true],
  [{ t: 'res', id: '1', status: 600, headers: {}, body: '' }, false],
  [request, false],
])('accepts the message %j from a host: %s', (message, isValid) => {
  expect(RelayHostMessageSchema.safeParse(message).success).toBe(isValid)
})

it.each([
  [{ ...registered, forwardOrigin: { baseUrl: origin, ownerId: 'a'.repeat(24) } }, true],
  [{ ...registered, forwardOrigin: { baseUrl: origin, ownerId: 'A'.repeat(24) } }, false],
  [{ ...registered, httpStreaming: false }, false],
  [{ ...request, forward: { forwardId, origin }, clientId: 'c' }, true],
  [{ ...request, forward: { forwardId: forwardId.toUpperCase(), origin } }, false],
  [{ ...request, forward: { forwardId, origin: `${origin}/` } }, false],
  [{ ...request, forward: { forwardId, origin: `${origin}:443` } }, false],
  [{ ...request, clientId: '' }, false],
  [{ t: 'ws-open', id: '\uD800', path: '/ws' }, false],
  [register, false],
])('accepts the message %j from a relay: %s', (message, isValid) => {
  expect(RelayServerMessageSchema.safeParse(message).success).toBe(isValid)
})
