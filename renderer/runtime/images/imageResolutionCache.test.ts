/*
 * Tests when the image cache fetches, shares, evicts, retries and reloads images, using fake
 * timers and requests that each test settles by hand. A test shows paths, answers their requests,
 * and then compares the order of fetches, the current URLs and the revoked URLs. `show` stands in
 * for a view that asks again after every notification, which is what would turn a wrong eviction
 * rule into an endless fetch loop. Time passes only when a test advances it, so the retry and
 * freshness windows can be checked exactly.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { attachRequestFailureEvidence } from '../client/errors.ts'
import type { ImageBytes } from '../client/files.ts'
import { readBodyWithLimit } from '../client/responseBody.ts'
import { type ManagedLoopbackHost, publishManagedLoopbackHost } from '../managed/loopbackHost.ts'
import { imageKeyForLocalPath } from './imageKeys.ts'
import {
  type ImagePriority,
  ImageResolutionCache,
  type ImageResolutionCacheOptions,
} from './imageResolutionCache.ts'

// The fake clock also drives `Date.now`, which the cache uses to decide whether a loaded file is
// still fresh.
beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

const mb = 1024 * 1024
const image = (fill: number, size = 4): ImageBytes => ({
  bytes: new Uint8Array(size).fill(fill),
  contentType: 'image/png',
})

/** Creates a cache whose requests are settled manually with `answer`. */
function createCache(options: Partial<ImageResolutionCacheOptions> = {}) {
  // A second fetch of the same path replaces the first one here, so `answer` settles the latest
  // request.
  const requests = new Map<string, { resolve: (image: ImageBytes) => void; reject: (error: Error) => void }>()
  const fetched: string[] = []
  const revoked: string[] = []
  // URLs are numbered in the order in which images are stored, so two paths with the same URL
  // share one record.
  let urls = 0
  const cache = new ImageResolutionCache({
    fetchBytes: (requestPath, signal) => {
      const path = new URL(requestPath, 'http://host').searchParams.get('path') ?? ''
      fetched.push(path)
      return new Promise((resolve, reject) => {
        requests.set(path, { resolve, reject })
        // Rejects like a real aborted request, which lets the cache free its loading slot.
        // Answering the request afterwards has no effect.
        signal.addEventListener('abort', () => reject(new Error('Aborted')))
      })
    },
    createObjectUrl: () => `blob:${++urls}`,
    revokeObjectUrl: (url) => revoked.push(url),
    ...options,
  })
  const answer = async (path: string, result: ImageBytes | Error) => {
    if (result instanceof Error) requests.get(path)?.reject(result)
    else requests.get(path)?.resolve(result)
    // Lets the promise chain from the response to the stored image run without moving the clock,
    // so no retry or freshness window gets shorter.
    for (let turn = 0; turn < 10; turn++) await vi.advanceTimersByTimeAsync(0)
  }
  /** Shows an image like a view does: requests it now and after every change. */
  const show = (path: string, priority?: ImagePriority) => {
    const ask = () => void cache.localImageResolution(path, priority)
    // Subscribe before asking: the subscription marks the key as on screen or in focus, and the
    // request then uses that to choose its priority and limit.
    const hide = cache.subscribeImageKey(imageKeyForLocalPath(path), ask, priority)
    ask()
    return hide
  }
  const urlOf = (path: string) => cache.resolutionForImageKey(imageKeyForLocalPath(path)).url
  return { cache, fetched, revoked, answer, show, urlOf }
}

it('loads a few images at a time, the latest visible ones first, and a focused one at once', async () => {
  const { cache, fetched, answer, show } = createCache({ maxConcurrentFetches: 2 })
  cache.localImageResolution('a', 'prefetch')
  cache.localImageResolution('b', 'prefetch')
  cache.localImageResolution('next', 'prefetch')
  cache.localImageResolution('row 3', 'foreground', undefined, 3)
  cache.localImageResolution('row 7', 'foreground', undefined, 7)
  show('enlarged', 'focus')
  // The two prefetches fill both slots. The focused image may use two extra ones, so it starts as
  // the third load while the rows wait.
  expect(fetched).toEqual(['a', 'b', 'enlarged'])
  await answer('a', image(1))
  await answer('b', image(2))
  await answer('enlarged', image(3))
  // After `a` is answered, `b` and `enlarged` still fill the normal limit of two. Answering `b`
  // frees a slot for row 7, which has the higher rank, and answering `enlarged` frees one for row
  // 3. The prefetch `next` is still waiting.
  expect(fetched.slice(3)).toEqual(['row 7', 'row 3'])
})

it('uses one URL for identical images as long as one of them is shown', async () => {
  const { show, answer, urlOf, revoked } = createCache({ maxEntries: 2 })
  show('a')
  const hide = show('b')
  await answer('a', image(1))
  await answer('b', image(1))
  // The cache compares the bytes of identical images before they share a URL, which takes several tasks.
  await vi.waitFor(() => expect([urlOf('a'), urlOf('b')]).toEqual(['blob:1', 'blob:1']))
  // Hiding `b` makes it a background entry, so showing `c` evicts it although `a` was used less
  // recently. The shared record goes from two owners to one, and its URL isn't revoked.
  hide()
  show('c')
  expect([urlOf('a'), urlOf('b'), revoked]).toEqual(['blob:1', '', []])
})

it('keeps visible images and evicts others', async () => {
  const { cache, show, answer, urlOf, fetched } = createCache({ maxEntries: 2 })
  const hide = show('a')
  show('b')
  await answer('a', image(1))
  await answer('b', image(2))
  // Both entries are on screen, and a prefetch must not evict those, so this request is dropped
  // without being queued. It has to be made again after `a` is hidden.
  cache.localImageResolution('c', 'prefetch')
  expect(fetched).toEqual(['a', 'b'])
  hide()
  cache.localImageResolution('c', 'prefetch')
  expect(fetched).toEqual(['a', 'b', 'c'])
  expect([urlOf('a'), urlOf('b')]).toEqual(['', 'blob:2'])
  // The image was evicted while off screen, so it may be fetched again now.
  show('a')
  expect(fetched).toEqual(['a', 'b', 'c', 'a'])
})

it("doesn't fetch images in a loop when more are visible than fit into the cache", async () => {
  const { show, answer, urlOf, fetched } = createCache({ maxEntries: 2 })
  for (const path of ['a', 'b', 'c']) show(path)
  // Showing `c` has already evicted `a` and aborted its request, so the answer for `a` is ignored.
  for (const path of ['a', 'b', 'c']) await answer(path, image(path.charCodeAt(0)))
  expect(fetched).toEqual(['a', 'b', 'c'])
  expect([urlOf('a'), urlOf('b') !== '', urlOf('c') !== '']).toEqual(['', true, true])
  // The block on `a` ends after the default retry window of 15 seconds. Its view is notified and
  // asks again, and this time `b` has to make room and is blocked in turn.
  await vi.advanceTimersByTimeAsync(15_000)
  expect(fetched).toEqual(['a', 'b', 'c', 'a'])
})

it("doesn't let images that will be shown next replace each other in a loop", () => {
  const { show, fetched } = createCache({ maxEntries: 2 })
  // `c` replaces `a`, and `d` replaces `b`. Each evicted view is notified and asks again at once,
  // but a prefetch stays blocked after an eviction, so every path is fetched just once.
  for (const path of ['a', 'b', 'c', 'd']) show(path, 'prefetch')
  expect(fetched).toEqual(['a', 'b', 'c', 'd'])
})

it('retries a failed image after a while, but never one that is too large', async () => {
  // The limit is inclusive: 8 bytes fit, while 9 bytes are refused after the download.
  const { show, answer, urlOf, fetched } = createCache({ maxBytes: 8 })
  for (const path of ['failed', 'large', 'refused', 'fits']) show(path)
  await answer('failed', new Error('not now'))
  await answer('large', image(1, 9))
  // Get the error with which the client rejects a response that is too large.
  const refusal = await readBodyWithLimit(new Response('too much'), 4).catch((error: unknown) => error)
  // The cache has to recognize the size error in this form too, or it would treat it as an
  // ordinary failure and retry.
  await answer('refused', attachRequestFailureEvidence(refusal, true, false))
  await answer('fits', image(1, 8))
  expect(urlOf('fits')).toBe('blob:1')
  await vi.advanceTimersByTimeAsync(14_999)
  expect(fetched).toHaveLength(4)
  // The retry comes 15 seconds after the failure. It is never answered, so the entry stays pending
  // and no further retry follows.
  await vi.advanceTimersByTimeAsync(60_000)
  expect(fetched).toEqual(['failed', 'large', 'refused', 'fits', 'failed'])
})

it('uses an uploaded image instead of fetching it', async () => {
  const { cache, fetched, urlOf, show } = createCache()
  await cache.admitUploadedLocalImage('a', image(1, mb))
  // The upload counts as just read, so showing it only schedules a later read instead of fetching
  // at once.
  show('a')
  expect([urlOf('a'), fetched]).toEqual(['blob:1', []])
})

it('returns no images after it was disposed, not even one that was still loading', async () => {
  const { cache, show, answer, urlOf, revoked } = createCache()
  show('a')
  show('late')
  await answer('a', image(1))
  cache.dispose()
  // Disposing has already aborted this request and removed its entry, so no second URL is created
  // or revoked.
  await answer('late', image(2))
  expect([urlOf('a'), urlOf('late'), cache.localImageUrl('a'), revoked]).toEqual(['', '', '', ['blob:1']])
})

it('keeps an image that was uploaded after its download had failed', async () => {
  const { cache, answer, urlOf, revoked } = createCache()
  cache.localImageResolution('a')
  // The listener runs while the failure is still being handled, before the retry timer of the
  // failed entry is set. Replacing the entry therefore can't clear that timer. When it fires, it
  // must notice that the key belongs to another entry, or it would remove the upload.
  const stop = cache.subscribeImageKey(imageKeyForLocalPath('a'), () => {
    stop()
    void cache.admitUploadedLocalImage('a', image(1))
  })
  await answer('a', new Error('not now'))
  await vi.advanceTimersByTimeAsync(60_000)
  expect([urlOf('a'), revoked]).toEqual(['blob:1', []])
})

it('keeps showing the old image while it is reloaded for another view', async () => {
  const { show, answer, urlOf, fetched, revoked } = createCache()
  show('chart')
  await answer('chart', image(1))
  await vi.advanceTimersByTimeAsync(5000)
  expect(fetched).toEqual(['chart'])
  // The image was read 5 seconds ago, longer than the 3 seconds for which it counts as fresh, so a
  // new view triggers a reload at once.
  show('chart')
  expect([fetched.length, urlOf('chart')]).toEqual([2, 'blob:1'])
  await answer('chart', image(2))
  expect([urlOf('chart'), revoked]).toEqual(['blob:2', ['blob:1']])
  await vi.advanceTimersByTimeAsync(5000)
  show('chart')
  // A failed reload keeps the last image and its URL, unlike a failed first load, which leaves the
  // URL empty.
  await answer('chart', new Error('The file is gone.'))
  expect([fetched.length, urlOf('chart')]).toEqual([3, 'blob:2'])
})

it('waits before it reloads an image that was loaded a moment ago', async () => {
  const { show, answer, urlOf, fetched } = createCache()
  show('chart')
  await answer('chart', image(1))
  show('chart')
  // Each new view replaces the pending timer, so both together cause a single reload, 3 seconds
  // after the first read.
  show('chart')
  expect(fetched).toEqual(['chart'])
  await vi.advanceTimersByTimeAsync(5000)
  await answer('chart', image(2))
  await vi.advanceTimersByTimeAsync(5000)
  expect([fetched.length, urlOf('chart')]).toEqual([2, 'blob:2'])
})

it('continues to load images as soon as the connection is back', async () => {
  const { show, fetched, answer, urlOf } = createCache({ maxConcurrentFetches: 1 })
  show('shown')
  await answer('shown', image(1))
  await vi.advanceTimersByTimeAsync(5000)
  // The reload of `shown` takes the only slot, so `new` stays queued behind a request that may
  // never finish.
  show('shown')
  show('new')
  expect(fetched).toEqual(['shown', 'shown'])
  publishManagedLoopbackHost({} as ManagedLoopbackHost)
  // The aborted reload has to reject first. Only then is its slot freed and the next load started.
  await vi.advanceTimersByTimeAsync(0)
  expect(fetched).toHaveLength(3)
  expect(urlOf('shown')).toBe('blob:1')
})
