/*
 * Checks when `refreshPage` reloads an open page, and at which address. A fake page answers the
 * question over the message port and records each address that it is sent to.
 */
import { expect, it, vi } from 'vitest'
import type { WindowClient } from './workerScope.ts'

vi.hoisted(() =>
  Object.assign(globalThis, {
    __QUORVANE_BUILD_VERSION__: 'new',
    __QUORVANE_STARTUP_ASSET_URLS__: null,
    __QUORVANE_NOTIFICATION_ICON__: '',
    location: new URL('https://desk.test/service-worker.js'),
  }),
)
const { refreshPage } = await import('./pageBuilds.ts')

it.each([
  ['reloads a page of another build', { version: 'old', hash: '' }, ['https://desk.test/']],
  [
    'reloads a page whose pairing link is still unused, and keeps the link',
    { version: 'old', hash: '#token=a' },
    ['https://desk.test/#token=a'],
  ],
  [
    'reloads a page at its current address, not at the one with which it was opened',
    { version: 'old', path: '/', hash: '' },
    ['https://desk.test/'],
    'https://desk.test/thread/a',
  ],
  ["doesn't reload a page of the same build", { version: 'new' }, []],
  // A page that doesn't answer may be busy with its first pairing, which a reload would interrupt.
  ["doesn't reload an unresponsive page", undefined, []],
])('after an update, %s', async (_name, answer, expected, url = 'https://desk.test/#token=a') => {
  const loaded: string[] = []
  const page = {
    url,
    // Without an answer, `askPage` gives up after 1000 ms and returns an empty object. The version
    // is then undefined, and the page is left alone.
    postMessage: (_question: unknown, [port]: MessagePort[]) => answer && port!.postMessage(answer),
    // Removes the reload mark, because it contains the current time. For example,
    // `/?__quorvane_reload=5#token=a` becomes `/#token=a`.
    navigate: async (address: string) => void loaded.push(address.replace(/\?__quorvane_reload=\d+/, '')),
  }
  await refreshPage(page as unknown as WindowClient)
  expect(loaded).toEqual(expected)
})
