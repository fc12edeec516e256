/*
 * Sends frames and large JSON through the engine host and checks the results against plain
 * `JSON.parse` and `JSON.stringify`. For frames, `decodeAll` connects a lane of the host to a
 * `FrameDecodeQueue`. Tests get their hosts from `createHost`, which registers them for disposal
 * after the test.
 */
import { afterEach, expect, it } from 'vitest'
import type { HostSocketFrame } from '../../contracts/wire/frames.ts'
import { ClientEngineHost, type ClientEngineLane, type ClientEngineOptions } from './clientEngineHost.ts'
import { FrameDecodeQueue } from './frameDecodeQueue.ts'

const hosts: ClientEngineHost[] = []
afterEach(() => {
  // `splice(0)` also empties the list, so a later test doesn't dispose the same host again.
  for (const host of hosts.splice(0)) host.dispose()
})

function createHost(options?: ClientEngineOptions): ClientEngineHost {
  const host = new ClientEngineHost(options)
  hosts.push(host)
  return host
}

/** Frames of very different sizes, so that some take much longer to decode than the following ones. */
const texts = Array.from({ length: 400 }, (_, index) => {
  // This hits 8 texts, from index 7 to 357. The last one, index 399, has to stay a valid frame,
  // because `decodeAll` waits for its `seq` of 400.
  if (index % 50 === 7) return 'no frame'
  const text = 'x'.repeat(index % 20 === 0 ? 100_000 : 10)
  return JSON.stringify({ type: 'event', seq: index + 1, event: { type: 'thread-events', text } })
})

/** Pushes all texts at once. Resolves with the frames, or with the reason why they couldn't be delivered. */
function decodeAll(lane: ClientEngineLane, maxBytes?: number): Promise<HostSocketFrame[] | string> {
  return new Promise((resolve) => {
    const frames: HostSocketFrame[] = []
    const queue = new FrameDecodeQueue<HostSocketFrame>({
      decode: {
        async decodeFrame(text) {
          const result = await lane.decodeRemote(text)
          return result.ok ? result.message : undefined
        },
        renew: () => lane.renew(),
        dispose: () => lane.dispose(),
      },
      onFrame: (frame) => {
        frames.push(frame)
        if (frame.type === 'event' && frame.seq === texts.length) resolve(frames)
      },
      onUnavailable: resolve,
      ...(maxBytes && { maxBytes }),
    })
    for (const text of texts) queue.push(text)
  })
}

it('delivers the same frames in the same order from the worker as from the page', async () => {
  const inWorker = createHost()
  expect([inWorker.isWorkerSupported, inWorker.isWorkerActive]).toEqual([true, true])
  const decoded = await decodeAll(inWorker.createLane({ key: 'socket' }))
  expect(decoded).toEqual(
    texts.filter((text) => text !== 'no frame').map((text) => JSON.parse(text) as unknown),
  )

  const onPage = createHost({ startWorker: undefined })
  expect(await decodeAll(onPage.createLane({ key: 'socket' }))).toEqual(decoded)
})

it('reports whether the waiting frames are too large or too many', async () => {
  const host = createHost()
  // Each large text counts as slightly more than 200,000 bytes, so the fifth one, at index 80,
  // exceeds this limit.
  expect(await decodeAll(host.createLane({ key: 'socket' }), 1_000_000)).toBe('bytes')
  // This limit belongs to the lane, not to the queue. The queue starts up to 8 decodes at once,
  // which is more than the lane's 4.
  expect(await decodeAll(host.createLane({ key: 'socket', maxPending: 4 }))).toBe('overflow')
})

it('reads and writes large JSON in the worker', async () => {
  const host = createHost()
  const value = texts.map((text) => ({ text, length: text.length }))
  const json = await host.stringifyJson(value)
  expect(json).toBe(JSON.stringify(value))
  expect(await host.parseJson(json)).toEqual(value)
})
