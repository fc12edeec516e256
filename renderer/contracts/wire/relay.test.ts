/*
 * Exercises the relay protocol at its edges: how a relayed address splits into host id and path,
 * how a binary frame is laid out, and which messages the schema of each direction lets through.
 * Most rejected messages are a valid base object with one field changed or added. If a base object
 * became invalid, these cases would still pass, and only the accepting tests would reveal it.
 */
import { expect, it } from 'vitest'
import {
  encodeRelayBinaryFrame,
  isValidRelayChannelId,
  parseRelayServerPath,
  RelayHostMessageSchema,
  RelayServerMessageSchema,
} from './relay.ts'

// The path is split before the id is decoded, so `%2F` becomes a slash inside the id instead of
// ending it.
it.each([
  ['/s/abc', { serverId: 'abc', path: '/' }],
  ['/s/abc/', { serverId: 'abc', path: '/' }],
  ['/s/a%20b/x/y', { serverId: 'a b', path: '/x/y' }],
  ['/s/%2F', { serverId: '/', path: '/' }],
])('reads the relay path %s as %j', (path, expected) => {
  expect(parseRelayServerPath(path)).toEqual(expected)
})

// The last path has a truncated percent escape, on which `decodeURIComponent` throws. The parser
// turns that into null.
it.each(['/s//x', '/s/', '/other/abc', '/s/%E0%A4%A'])('finds no host in the relay path %s', (path) => {
  expect(parseRelayServerPath(path)).toBeNull()
})

it('puts the channel id before binary data, and rejects invalid ids', () => {
  // Kind 1, the id's length 1 in two bytes with the high byte first, 97 for "a", then the payload.
  expect([...encodeRelayBinaryFrame('a', Uint8Array.of(7, 8))]).toEqual([1, 0, 1, 97, 7, 8])
  const valid = ['a'.repeat(128), '\uFEFFa'].filter(isValidRelayChannelId)
  // The limit counts UTF-8 bytes: 43 euro signs of three bytes each make 129. The lone surrogate
  // is encoded as U+FFFD, so it doesn't survive the round trip.
  const invalid = ['', 'a'.repeat(129), '€'.repeat(43), '\uD800'].filter(isValidRelayChannelId)
  expect([valid.length, invalid]).toEqual([2, []])
  expect(() => encodeRelayBinaryFrame('', new Uint8Array())).toThrow('Invalid relay binary channel id.')
})

const register = { t: 'register', protocolVersion: 3, serverId: 's', secret: 'x' }
const registered = { t: 'registered', serverId: 's', publicUrl: 'https://relay.test/s/s' }
/**
 * Must contain letters, because a case below relies on `toUpperCase` changing it.
 */
const forwardId = '0c8f3a52-5d3b-4a17-9a52-7b0f3f3c9e11'
const request = { t: 'req', id: '1', method: 'GET', path: '/', headers: {} }
const origin = 'https://a.relay.test'

it.each([
  ['a registration', register],
  ['a registration with an origin secret', { ...register, originSecret: 'x'.repeat(42) + 'A' }],
  ['a response with the status 599', { t: 'res', id: '1', status: 599, headers: {}, body: '' }],
])('accepts %s from a host', (_name, message) => {
  expect(RelayHostMessageSchema.safeParse(message).success).toBe(true)
})

// 43 base64url characters hold 258 bits, two more than 32 bytes need. "B" has the value 1, which
// sets one of these spare bits, while "A" leaves both at zero.
it.each([
  ['a registration with an older protocol version', { ...register, protocolVersion: 2 }],
  ['a registration with a malformed origin secret', { ...register, originSecret: 'x'.repeat(42) + 'B' }],
  ['a response with the status 600', { t: 'res', id: '1', status: 600, headers: {}, body: '' }],
  ['a request', request],
])('rejects %s from a host', (_name, message) => {
  expect(RelayHostMessageSchema.safeParse(message).success).toBe(false)
})

it.each([
  [
    'an address for forwarded ports',
    { ...registered, forwardOrigin: { baseUrl: origin, ownerId: 'a'.repeat(24) } },
  ],
  ['a request to a forwarded port', { ...request, forward: { forwardId, origin }, clientId: 'c' }],
])('accepts %s from a relay', (_name, message) => {
  expect(RelayServerMessageSchema.safeParse(message).success).toBe(true)
})

// `URL.origin` drops a final slash and the default port 443, so neither spelling equals its own
// origin.
it.each([
  [
    'an owner id in upper case',
    { ...registered, forwardOrigin: { baseUrl: origin, ownerId: 'A'.repeat(24) } },
  ],
  ['the value "false" for httpStreaming', { ...registered, httpStreaming: false }],
  ['a forward id in upper case', { ...request, forward: { forwardId: forwardId.toUpperCase(), origin } }],
  ['an origin that ends with a slash', { ...request, forward: { forwardId, origin: `${origin}/` } }],
  ['an origin with the default port', { ...request, forward: { forwardId, origin: `${origin}:443` } }],
  ['an empty client id', { ...request, clientId: '' }],
  ['an id that is not valid Unicode', { t: 'ws-open', id: '\uD800', path: '/ws' }],
  ["a host's registration", register],
])('rejects %s from a relay', (_name, message) => {
  expect(RelayServerMessageSchema.safeParse(message).success).toBe(false)
})
