/*
 * Checks whether a request is answered from the network, from the stored files or with a network
 * error. Each case fills a fake cache, replaces `fetch`, passes a fake event to `answerRequest`
 * and compares the body of the response.
 */
import { expect, it, vi } from 'vitest'
import type { FetchEvent } from './workerScope.ts'

/**
 * The imported modules read `location` and the build constants while they load, so these must be
 * set before the import below.
 */
const kept = vi.hoisted(() => {
  const files = new Map<string, Response>()
  const cache = {
    // Returns a clone, because a response body can be read only once.
    match: async (asked: string | { url: string }) =>
      files.get(typeof asked === 'string' ? asked : new URL(asked.url).pathname)?.clone(),
    // Stores nothing, so a case finds only the files that it has set up itself.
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
/**
 * Has the same address as the stored page, so only the mode tells it apart from a visit.
 */
const script = { mode: 'cors', url: 'https://desk.test/' }

it.each([
  ['the page of a host that responds', visit, 200, 'From the net'],
  ["the host's error for a wrong address", visit, 404, 'From the net'],
  ['the stored page if a proxy reports that the host is off', visit, 502, 'The copy'],
  ['the stored page also when the user reloads', { ...visit, cache: 'reload' }, 502, 'The copy'],
  ["the proxy's error if no page is stored", visit, 502, 'From the net', false],
  ['a stored icon', { ...script, url: 'https://desk.test/icon.svg' }, 502, 'An icon'],
  // The stored page may be of an older build. A script reads the page to find out which build the host has
  // now, so it must get the host's answer or none.
  ["the host's answer to a script, not the stored page", script, 502, 'From the net'],
  ['no stored page to a script, even without a connection', script, undefined, ''],
])('serves %s', async (_name, request, status, expected, isKept = true) => {
  kept.clear()
  if (isKept) kept.set('/', new Response('The copy', { headers: { 'content-type': 'text/html' } }))
  kept.set('/icon.svg', new Response('An icon', { headers: { 'content-type': 'image/svg+xml' } }))
  vi.stubGlobal('fetch', async () => {
    // A missing status stands for a lost connection. The answer is then `Response.error()`, whose
    // body reads as an empty string.
    if (!status) throw new TypeError('Failed to fetch')
    return new Response('From the net', { status })
  })
  const answer = new Promise<Response>((resolve) => {
    const event = { request: { method: 'GET', ...request }, respondWith: resolve, waitUntil: () => {} }
    answerRequest(event as unknown as FetchEvent)
  })
  expect(await (await answer).text()).toBe(expected)
})
