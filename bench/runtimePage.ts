/*
 * Puts `measureRuntime` on the page's global object, where the benchmark calls it and gets plain
 * records back. It gives the same decoding, parsing and writing work to two engines, one with a
 * worker and one without. Each piece of work passes through `measure`, which repeats it and takes
 * medians, and `measureOnce`, which times it while watching the page for pauses. Everything runs
 * one after another, since overlapping work would show up in the other's pauses.
 */
import type { HostSocketFrame } from '../renderer/contracts/wire/frames.ts'
import { ClientEngineHost } from '../renderer/runtime/engine/clientEngineHost.ts'
import { FrameDecodeQueue } from '../renderer/runtime/engine/frameDecodeQueue.ts'

export interface Measurement {
  name: string
  place: string
  ms: number
  longestBlockMs: number
  /**
   * Set only for decoding, where it turns `ms` into a rate: 2000 frames in 500 ms are 4000 frames
   * a second.
   */
  frames?: number
}

declare global {
  var measureRuntime: () => Promise<Measurement[]>
}

const FRAMES = 2000
const EVENTS = 20
const engines = [
  { place: 'in the worker', engine: new ClientEngineHost() },
  { place: 'on the page', engine: new ClientEngineHost({ startWorker: undefined }) },
]

globalThis.measureRuntime = async () => {
  const measurements: Measurement[] = []
  // Built once and before any timing, so that only decoding is measured.
  const texts = Array.from({ length: FRAMES }, (_, index) => frameText(index + 1))
  for (const { place, engine } of engines) {
    const decode = () => decodeAll(engine, texts)
    // Don't measure the first run, which also loads the worker and builds the schemas.
    await decode()
    measurements.push({ name: `decode ${EVENTS} events`, place, frames: FRAMES, ...(await measure(decode)) })
  }
  for (const megabytes of [1, 8, 32]) {
    const value = history(megabytes)
    const json = JSON.stringify(value)
    for (const { place, engine } of engines) {
      const parsing = await measure(() => engine.parseJson(json))
      measurements.push({ name: `parse ${megabytes} MB`, place, ...parsing })
    }
    for (const { place, engine } of engines) {
      // Call `JSON.stringify` directly. `stringifyJson` would first calculate the size of the JSON, which is
      // only useful for a worker.
      const write =
        place === 'on the page' ? async () => JSON.stringify(value) : () => engine.stringifyJson(value)
      measurements.push({ name: `write ${megabytes} MB`, place, ...(await measure(write)) })
    }
  }
  return measurements
}

function frameText(seq: number): string {
  const events = Array.from({ length: EVENTS }, (_, index) => ({
    type: 'content.delta',
    threadId: 'thread-1',
    itemId: `item-${seq}`,
    stream: 'assistant_text',
    delta: `word ${index} of an answer `,
  }))
  const event = { type: 'thread-runtime-events', threadId: 'thread-1', events }
  return JSON.stringify({ type: 'event', seq, space: 'loopback', event })
}

/**
 * Pushes all texts at once and resolves when as many frames have come out. At least one text is
 * needed: with none, `onFrame` never runs and the promise stays pending.
 */
function decodeAll(engine: ClientEngineHost, texts: readonly string[]): Promise<void> {
  const lane = engine.createLane({ key: 'socket' })
  return new Promise((resolve, reject) => {
    let left = texts.length
    const queue = new FrameDecodeQueue<HostSocketFrame>({
      decode: {
        async decodeFrame(text) {
          const result = await lane.decodeRemote(text)
          return result.ok ? result.message : undefined
        },
        renew: () => lane.renew(),
        dispose: () => lane.dispose(),
      },
      onFrame: () => {
        if (--left === 0) resolve()
      },
      onUnavailable: (reason) => reject(new Error(`The frames could not be decoded: ${reason}`)),
    })
    for (const text of texts) queue.push(text)
  })
}

/** Returns items of a long thread, whose JSON has about this size. */
function history(megabytes: number): unknown[] {
  const output = '  ✓ renders the list in order (12 ms)\n'.repeat(80)
  const item = {
    type: 'command_execution',
    state: 'completed',
    payload: { command: 'npm test', exitCode: 0 },
  }
  // The added 1 is the comma between two items. An item takes about 3300 characters, so 1 MB gives
  // roughly 300 items. The size is approximate, because it counts characters and not bytes.
  const size = JSON.stringify({ id: 'item-00000', ...item, streams: { command_output: output } }).length + 1
  // Gives each item its own payload object and its own output text. A structured clone copies an
  // object that is referenced repeatedly only once, so shared payloads would make the copy to a
  // worker look too cheap.
  return Array.from({ length: Math.floor((megabytes * 1e6) / size) }, (_, index) => ({
    id: `item-${index}`,
    ...item,
    payload: { ...item.payload },
    streams: { command_output: `${index}${output}` },
  }))
}

const RUNS = 7

/** Returns the medians of several runs. */
async function measure(work: () => Promise<unknown>): Promise<Pick<Measurement, 'ms' | 'longestBlockMs'>> {
  const runs = []
  for (let run = 0; run < RUNS; run++) runs.push(await measureOnce(work))
  // The two medians are taken separately, so they may come from different runs.
  return {
    ms: median(runs.map(({ ms }) => ms)),
    longestBlockMs: median(runs.map(({ longestBlockMs }) => longestBlockMs)),
  }
}

/**
 * Measures some work, and how long it blocks the page. Meanwhile, the page sends itself messages as fast as
 * it can. Users would notice the longest pause between two of them.
 */
async function measureOnce(work: () => Promise<unknown>) {
  // Uses a channel because browsers delay nested timers by several milliseconds, which would hide
  // short pauses.
  const { port1, port2 } = new MessageChannel()
  let lastBeat = performance.now()
  let longestBlockMs = 0
  // Each message that arrives sends the next one, so a gap between two beats is time in which the
  // page was busy with something else.
  port1.onmessage = () => {
    const now = performance.now()
    longestBlockMs = Math.max(longestBlockMs, now - lastBeat)
    lastBeat = now
    port2.postMessage(null)
  }
  port2.postMessage(null)
  await pause()
  // Forgets the gaps from before the work, such as the one while the channel started.
  longestBlockMs = 0
  const start = performance.now()
  await work()
  const ms = performance.now() - start
  // Lets one more beat arrive. If the work blocked the page until its end, that late beat is what
  // records the block.
  await pause()
  // Ends the exchange of messages, which would otherwise go on during the next measurement.
  port1.close()
  return { ms, longestBlockMs }
}

/**
 * Takes the upper of the two middle values for an even count, and returns NaN for an empty list.
 */
function median(values: number[]): number {
  return values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)] ?? Number.NaN
}

function pause(): Promise<void> {
  return new Promise((resolve) => setTimeout(resolve, 20))
}
