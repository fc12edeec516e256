/*
 * Fills a temporary data folder before a host starts on it, then runs all measurements against
 * that one host: its start, two reads of the catalog, a short flood and a long one. Each flood
 * uses its own thread and socket, and closes both. The heap baseline is taken after the short
 * flood, so what that flood left in memory doesn't count as growth. The results are only printed,
 * not compared with a limit.
 */
import { randomUUID } from 'node:crypto'
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { PRACTICE_AGENT_KIND } from '../host/agents/practiceAgent.ts'
import { startTestHost, type TestHost } from '../host/testing/startTestHost.ts'
import { HOME_PROJECT_ID } from '../renderer/contracts/records/projects/project.ts'
import { fillCatalog } from '../host/testing/fillCatalog.ts'

/* Measures the host: a start with much data, passing an agent's words to a window, and an hour of work. */

const PROJECTS = 50
const THREADS = 2000
const BURST = 50_000
/** The number of words that five agents write in an hour, at ten words a second each. */
const WORDS_OF_AN_HOUR = 5 * 10 * 3600

const dataDir = await mkdtemp(join(tmpdir(), 'quorvane-bench-'))
fillCatalog(dataDir, { projects: PROJECTS, threads: THREADS })

const begin = performance.now()
const host = await startTestHost({ dataDir })
report(`start with ${PROJECTS} projects and ${THREADS} threads`, performance.now() - begin, 'ms')
const first = performance.now()
await host.client.get('/api/snapshot?reads=bounded-v1&order=manual&threadLimit=100&projectLimit=100')
report('first page of the catalog', performance.now() - first, 'ms')
const whole = performance.now()
await host.client.get('/api/snapshot')
report('whole catalog', performance.now() - whole, 'ms')

const seconds = await runFlood(host, BURST)
report('words from an agent through the store to a socket', BURST / seconds, 'per second')

// Node defines `gc` only when it runs with `--expose-gc`. Without that option both calls are
// skipped, and the difference includes garbage that hasn't been collected yet.
globalThis.gc?.()
const before = process.memoryUsage().heapUsed
await runFlood(host, WORDS_OF_AN_HOUR)
globalThis.gc?.()
report('more memory after an hour of events', (process.memoryUsage().heapUsed - before) / 1e6, 'MB')

await host.stop()
await rm(dataDir, { recursive: true })

async function runFlood({ client }: TestHost, words: number): Promise<number> {
  const threadId = randomUUID()
  const prompt = `script [{"flood": ${words}, "text": "word "}]`
  const start = { kind: 'start', projectId: HOME_PROJECT_ID, agentKind: PRACTICE_AGENT_KIND, prompt }
  // Connects before the command is sent, so that the socket is already open when the agent's first
  // words come.
  const socket = await client.connect()
  await client.post(`/api/threads/${threadId}/command`, { ...start, config: { model: 'quick' } })
  await socket.next((frame) => JSON.stringify(frame).includes('"delta":'))
  // The clock starts at the first frame with a delta, so creating the thread and starting the
  // agent aren't counted.
  const started = performance.now()
  await socket.next((frame) => JSON.stringify(frame).includes('"status":"idle"'))
  const took = (performance.now() - started) / 1000
  await client.post(`/api/threads/${threadId}/close`)
  await socket.close()
  return took
}

function report(what: string, value: number, unit: string): void {
  // Values below 100 keep one decimal: 12.34 is printed as 12.3, and 250.4 as 250.
  console.log(`${what.padEnd(55)} ${value.toFixed(value < 100 ? 1 : 0).padStart(8)} ${unit}`)
}
