import { expect, it, vi } from 'vitest'
import type { FetchEvent } from './workerScope.ts'

const kept = vi.hoisted(() => {
  const pages = new Map<unknown, string>()
  const read = (key: unknown) => {
    const page = pages.get(key)
    return page === undefined ? undefined : new Response(page)
  }
  const cache = { match: async (key: unknown) => read(key), put: async () => undefined }
  Object.assign(globalThis, {
    __QUORVANE_BUILD_VERSION__: 'new',
    __QUORVANE_STARTUP_ASSET_URLS__: null,
    __QUORVANE_NOTIFICATION_ICON__: '',
    location: new URL('https://desk.test/service-worker.js'),
    caches: { ...cache, open: async () => cache },
  })
  return pages
})
const { answerRequest } = await import('./answerRequests.ts')

it.each([
  ['the page of a host that answers', 200, 'default', 'The copy', 'From the net'],
  ['the copy where a proxy answers for a host that is off', 502, 'default', 'The copy', 'The copy'],
  ['the copy also to who loads the page anew then', 502, 'reload', 'The copy', 'The copy'],
  ["the proxy's word where there is no copy", 502, 'default', undefined, 'From the net'],
  ['what a host says of a wrong address', 404, 'default', 'The copy', 'From the net'],
])('brings %s', async (_name, status, cache, copy, expected) => {
  kept.clear()
  if (copy) kept.set('/', copy)
  vi.stubGlobal('fetch', async () => new Response('From the net', { status }))
  const answer = new Promise<Response>((resolve) => {
    const request = { method: 'GET', mode: 'navigate', url: 'https://desk.test/thread/a', cache }
    answerRequest({ request, respondWith: resolve, waitUntil: () => {} } as unknown as FetchEvent)
  })
  expect(await (await answer).text()).toBe(expected)
})
