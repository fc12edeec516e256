import { expect, it, vi } from 'vitest'
import type { FetchEvent } from './workerScope.ts'

const kept = vi.hoisted(() => {
  const files = new Map<string, Response>()
  const cache = {
    match: async (asked: string | { url: string }) =>
      files.get(typeof asked === 'string' ? asked : new URL(asked.url).pathname)?.clone(),
    put: async () => undefined,
  }
  Object.assign(globalThis, {
    __QUORVANE_BUILD_VERSION__: 'new',
    __QUORVANE_STARTUP_ASSET_URLS__: null,
    __QUORVANE_NOTIFICATION_ICON__: '',
    location: new URL('https://desk.test/service-worker.js'),
    caches: { ...cache, open: async () => cache },
  })
  return files
})
const { answerRequest } = await import('./answerRequests.ts')

const visit = { mode: 'navigate', url: 'https://desk.test/thread/a' }
const script = { mode: 'cors', url: 'https://desk.test/' }

it.each([
  ['the page of a host that answers', visit, 200, 'From the net'],
  ['what a host says of a wrong address', visit, 404, 'From the net'],
  ['the copy where a proxy answers for a host that is off', visit, 502, 'The copy'],
  ['the copy also to who loads the page anew then', { ...visit, cache: 'reload' }, 502, 'The copy'],
  ["the proxy's word where there is no copy", visit, 502, 'From the net', false],
  ['an icon from the copy', { ...script, url: 'https://desk.test/icon.svg' }, 502, 'An icon'],
  // The stored page may be of an older build. A script reads the page to find out which build the host has
  // now, so it must get the host's answer or none.
  ['no copy of the page to a script', script, 502, 'From the net'],
  ['no copy of the page to a script without a network', script, undefined, ''],
])('serves %s', async (_name, request, status, expected, isKept = true) => {
  kept.clear()
  if (isKept) kept.set('/', new Response('The copy', { headers: { 'content-type': 'text/html' } }))
  kept.set('/icon.svg', new Response('An icon', { headers: { 'content-type': 'image/svg+xml' } }))
  vi.stubGlobal('fetch', async () => {
    if (!status) throw new TypeError('Failed to fetch')
    return new Response('From the net', { status })
  })
  const answer = new Promise<Response>((resolve) => {
    const event = { request: { method: 'GET', ...request }, respondWith: resolve, waitUntil: () => {} }
    answerRequest(event as unknown as FetchEvent)
  })
  expect(await (await answer).text()).toBe(expected)
})
