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
  ['a page of another build', 'old', ['https://desk.test/thread/a']],
  ['no page of this build', 'new', []],
  // As on a first visit to a machine that has much to do.
  ['no page that is too busy to answer', undefined, []],
])('loads %s anew', async (_name, version, expected) => {
  const loaded: string[] = []
  const page = {
    url: 'https://desk.test/thread/a#token=used',
    postMessage: (_question: unknown, [port]: MessagePort[]) => version && port!.postMessage({ version }),
    navigate: async (address: string) => void loaded.push(address.replace(/\?__quorvane_reload=\d+$/, '')),
  }
  await refreshPage(page as unknown as WindowClient)
  expect(loaded).toEqual(expected)
})
