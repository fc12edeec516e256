/*
 * Checks that the default socket factory, given two records with the same endpoint, passes the
 * fingerprint of the later one to the bridge's relay.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { remoteServers } from './state.ts'

afterEach(() => vi.unstubAllGlobals())

it('expects the certificate of the host that was paired last at an address', async () => {
  const endpoint = 'https://192.168.1.20:4100'
  const paired = (desktopId: string) => ({
    desktopId,
    label: desktopId,
    accessToken: 't',
    scopes: [],
    endpoint,
  })
  remoteServers.setState({
    servers: [
      { ...paired('before'), certFingerprint: 'old' },
      { ...paired('set up anew'), certFingerprint: 'new' },
    ],
  })
  const relayHostSocket = vi.fn(async () => ({ address: 'ws://127.0.0.1:1', secret: 'secret' }))
  vi.stubGlobal('quorvane', { relayHostSocket })
  vi.stubGlobal('WebSocket', vi.fn())
  const url = 'wss://192.168.1.20:4100/api/events'
  await remoteServers.getState().socketFactory(url)
  expect(relayHostSocket).toHaveBeenCalledWith({ url, certFingerprint: 'new' })
})
