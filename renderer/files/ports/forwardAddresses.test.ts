/*
 * Checks which endpoints lead straight to the host, how addresses are assembled, and which typed
 * text counts as a port.
 */
import { expect, it } from 'vitest'
import {
  isDirectPlainHttpEndpoint,
  joinEndpointPath,
  parsePort,
  rawForwardAddress,
} from './forwardAddresses.ts'

it.each([
  ['http://192.168.1.4:4750', true],
  ['https://192.168.1.4:4750', false],
  ['http://relay.test/s/abc', false],
  ['nonsense', false],
])('detects whether %s leads directly to the host: %s', (endpoint, isDirect) => {
  expect(isDirectPlainHttpEndpoint(endpoint)).toBe(isDirect)
})

it('builds addresses of forwarded ports that a browser can open', () => {
  // An IPv6 address needs brackets before the port, but one that already has them mustn't get a
  // second pair.
  expect(['::1', '[::1]', ' box '].map((host) => rawForwardAddress(host, 4000))).toEqual([
    'http://[::1]:4000/',
    'http://[::1]:4000/',
    'http://box:4000/',
  ])
  expect(joinEndpointPath('https://relay.test/s/abc//', '/forward/x')).toBe(
    'https://relay.test/s/abc/forward/x',
  )
})

it('accepts only valid port numbers', () => {
  // The last six inputs are invalid, and Array.from supplies the six undefined results.
  expect(['1', ' 65535 ', '0', '65536', '3.5', '', ' ', '80a'].map(parsePort)).toEqual([
    1,
    65_535,
    ...Array.from({ length: 6 }),
  ])
})
