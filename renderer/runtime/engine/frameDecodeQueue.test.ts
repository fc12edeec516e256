/*
 * Tests the queue with fake timers and a decoder that is settled by hand, so each test decides in
 * which order decodes finish. Tests push texts, settle them by name, and compare the recorded
 * frames and failure reasons. `finish` and `fail` must be awaited, because the queue handles a
 * settled decode asynchronously.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { ClientEngineOverflowError } from './engineErrors.ts'
import { FrameDecodeQueue, type FrameDecodeQueueOptions } from './frameDecodeQueue.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

interface Decoding {
  resolve: (frame: string | undefined) => void
  reject: (error: Error) => void
}

/** Creates a queue whose decoding is settled manually with `finish` and `fail`. */
function createQueue(options: Partial<FrameDecodeQueueOptions<string>> = {}) {
  // Keyed by text, so the texts of a test must differ: a repeated one would replace the callbacks
  // of the first.
  const decodings = new Map<string, Decoding>()
  const delivered: string[] = []
  const reasons: string[] = []
  const decode = {
    decodeFrame: (text: string) =>
      new Promise<string | undefined>((resolve, reject) => decodings.set(text, { resolve, reject })),
    renew: vi.fn(),
    dispose: vi.fn(),
  }
  const queue = new FrameDecodeQueue<string>({
    decode,
    onFrame: (frame) => delivered.push(frame),
    onUnavailable: (reason) => reasons.push(reason),
    ...options,
  })
  // Advancing by 0 ms lets promise callbacks run without bringing any text closer to its age
  // limit.
  const settled = () => vi.advanceTimersByTimeAsync(0)
  const finish = (text: string) => {
    decodings.get(text)?.resolve(text === '?' ? undefined : text)
    return settled()
  }
  const fail = (text: string, error: Error) => {
    decodings.get(text)?.reject(error)
    return settled()
  }
  return { queue, decode, delivered, reasons, finish, fail }
}

it('delivers frames in the order of arrival, even if later ones are decoded first', async () => {
  const { queue, delivered, finish } = createQueue()
  for (const text of ['a', 'b', 'c']) queue.push(text)
  await finish('c')
  await finish('a')
  expect(delivered).toEqual(['a'])
  // 'b' is still being decoded and 'c' waits for it. Both count, at 2 bytes per character.
  expect([queue.pendingCount, queue.retainedBytes]).toEqual([2, 4])
  await finish('b')
  expect(delivered).toEqual(['a', 'b', 'c'])
  expect([queue.pendingCount, queue.retainedBytes]).toEqual([0, 0])
})

it("continues after text that isn't a frame, and after a frame whose handler throws", async () => {
  const delivered: string[] = []
  const { queue, finish } = createQueue({
    onFrame: (frame) => {
      delivered.push(frame)
      if (frame === 'b') throw new Error('cannot read b')
    },
  })
  for (const text of ['?', 'b', 'c']) queue.push(text)
  // Nothing is delivered until '?' settles, as it holds the first place. A single pass then skips
  // it, survives the error for 'b' and reaches 'c'.
  await finish('c')
  await finish('b')
  await finish('?')
  expect(delivered).toEqual(['b', 'c'])
})

it('fails once if there are too many texts, too much text or a text that waits too long', async () => {
  const limits = { maxPending: 3, maxBytes: 20, inFlight: 1 }
  const count = createQueue(limits)
  // 'd' is the fourth text and exceeds the limit of 3. 'e' comes after the failure, so it is
  // ignored and causes no second report.
  for (const text of ['a', 'b', 'c', 'd', 'e']) count.queue.push(text)
  expect(count.reasons).toEqual(['overflow'])
  expect(count.queue.pendingCount).toBe(0)

  const bytes = createQueue(limits)
  bytes.queue.push('12345')
  // 10 bytes are held already, and these 12 would make 22, over the limit of 20.
  bytes.queue.push('123456')
  expect(bytes.reasons).toEqual(['bytes'])

  const age = createQueue(limits)
  age.queue.push('a')
  await vi.advanceTimersByTimeAsync(3000)
  // 'a' occupies the only decoding slot, so 'b' waits from 3000 ms on and reaches the default
  // limit of 5000 ms at 8000 ms.
  age.queue.push('b')
  await vi.advanceTimersByTimeAsync(4999)
  // The age limit doesn't apply to texts that are already being decoded.
  expect(age.reasons).toEqual([])
  await vi.advanceTimersByTimeAsync(1)
  expect(age.reasons).toEqual(['age'])
})

it.each([
  ['overflow', new ClientEngineOverflowError('engine bytes')],
  ['worker', new Error('lost')],
])('reports the reason "%s" when decoding fails, and works again after a reset', async (reason, error) => {
  const { queue, decode, delivered, reasons, finish, fail } = createQueue()
  for (const text of ['a', 'b', 'late']) queue.push(text)
  // 'b' is decoded but held back behind 'a', so the failure of 'a' discards it too.
  await finish('b')
  await fail('a', error)
  expect(reasons).toEqual([reason])
  expect(decode.renew).toHaveBeenCalledOnce()
  queue.push('dropped')

  queue.reset()
  queue.push('c')
  // This decode began before the failure, so its generation is outdated and its result is ignored.
  await finish('late')
  await finish('c')
  expect(delivered).toEqual(['c'])
})

it('delivers no more frames once the handler has disposed the queue', async () => {
  const delivered: string[] = []
  const { queue, decode, finish } = createQueue({
    onFrame: (frame) => {
      delivered.push(frame)
      queue.dispose()
    },
  })
  queue.push('a')
  queue.push('b')
  // With 'b' already decoded, the delivery of 'a' would go straight on to it if disposing didn't
  // clear the decoded frames.
  await finish('b')
  await finish('a')
  expect(delivered).toEqual(['a'])
  expect(decode.dispose).toHaveBeenCalledOnce()
})
