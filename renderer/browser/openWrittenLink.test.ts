/*
 * Checks which host call `openWrittenLink` makes for a link, given the hostname the window itself
 * was loaded from. The spied modules are steered per test: the window counts as a browser client,
 * and `callHost` answers at once without reaching a host.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { callHost } from '../runtime/bridge.ts'
import { isBrowserHost } from '../runtime/clientRuntime.ts'
import { usePanelStore } from '../state/panels/usePanelStore.ts'
import { openWrittenLink } from './openWrittenLink.ts'

vi.mock('../runtime/bridge.ts', { spy: true })
vi.mock('../runtime/clientRuntime.ts', { spy: true })
afterEach(() => vi.unstubAllGlobals())

it.each([
  [
    "on a phone, a localhost link opens in the host's browser",
    'lan.test',
    'http://localhost:5173/a',
    'browserCreateTab',
  ],
  [
    "on the host, a localhost link opens in the user's browser",
    'localhost',
    'http://localhost:5173/a',
    'openExternal',
  ],
  [
    "on a phone, a link to another site opens in the user's browser",
    'lan.test',
    'https://a.dev/',
    'openExternal',
  ],
])('%s', (_what, hostname, url, expected) => {
  vi.stubGlobal('location', { hostname })
  vi.mocked(isBrowserHost).mockReturnValue(true)
  // The call must return a promise, because the code under test chains `then` and `catch` on it.
  vi.mocked(callHost).mockResolvedValue(undefined)
  openWrittenLink(url)
  expect(vi.mocked(callHost).mock.lastCall?.[0]).toBe(expected)
})

it('shows a page of the host on top of a full-screen review', async () => {
  vi.stubGlobal('location', { hostname: 'lan.test' })
  vi.mocked(isBrowserHost).mockReturnValue(true)
  vi.mocked(callHost).mockResolvedValue(undefined)
  usePanelStore.getState().setGitOverlayOpen(true)
  openWrittenLink('http://localhost:5173/a')
  // The browser is shown in a promise callback after `openWrittenLink` has returned, so the store
  // has to be polled.
  await vi.waitFor(() => expect(usePanelStore.getState().browserOverlayOpen).toBe(true))
})
