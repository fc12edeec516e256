/*
 * Joins a store, an event hub, a thread feed and a socket server in this process, and connects one
 * WebSocket client to them. `speak` records words in the feed, and the client's message handler
 * turns each word that arrives into an entry of `delays`. Sender and receiver share one process,
 * so both read the same clock. The slow run checks the delay and the fast run checks the rate; a
 * missed target sets the exit code to 1.
 */
import { mkdtemp, rm } from 'node:fs/promises'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setImmediate as nextTurn, setTimeout as wait } from 'node:timers/promises'
import { WebSocket } from 'ws'
import { createEventHub } from '../host/events/eventHub.ts'
import { serveEventSockets } from '../host/events/eventSockets.ts'
import { createHistories } from '../host/history/histories.ts'
import type { HostContext } from '../host/hostContext.ts'
import type { Session } from '../host/http/session.ts'
import { createHostNames } from '../host/http/requestGuards.ts'
import { createTickets } from '../host/http/tickets.ts'
import { createCatalog } from '../host/store/catalog.ts'
import { openStore } from '../host/store/openStore.ts'
import { newThread } from '../host/threads/newThread.ts'
import { createThreadFeed } from '../host/threads/threadFeed.ts'
import { SOCKET_PATH, SOCKET_QUERY } from '../renderer/contracts/wire/names.ts'

/*
 * Measures how long an agent's word takes through the host: from its arrival, through the store, to a
 * client's socket.
 */

const LIMIT_MS = 3
const LEAST_PER_SECOND = 20_000
const threadId = 't'

const folder = await mkdtemp(join(tmpdir(), 'quorvane-bench-'))
const store = openStore(join(folder, 'quorvane.sqlite'))
const catalog = createCatalog(store)
const events = createEventHub()
const feed = createThreadFeed(
  { store, catalog, events, log: console.error } as unknown as HostContext,
  createHistories(store),
)
catalog.saveThread(
  newThread({ id: threadId, projectId: 'p', title: 'T', agentKind: 'a', config: { model: 'm' } }, {}),
)
// The words that follow are deltas of item `a`, so that item is started first.
feed.record(threadId, [
  { type: 'item.started', threadId, itemId: 'a', itemType: 'assistant_message', payload: {} },
])

const server = createServer()
const tickets = createTickets<Session>({ lifetimeMs: 60_000, once: true })
const sockets = serveEventSockets({
  events,
  names: createHostNames(),
  sessions: { exists: () => true, onRevoked: () => undefined },
  tickets,
  messages: new Map(),
  modules: [],
})
server.on('upgrade', sockets.upgrade)
// Port 0 lets the system choose a free port. It is known only once the server listens, so
// `address()` is read after this.
await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
const ticket = tickets.issue({ id: 's', scopes: [], expiresAt: Date.now() + 600_000 })
const { port } = server.address() as AddressInfo
const client = new WebSocket(`ws://127.0.0.1:${port}${SOCKET_PATH}?${SOCKET_QUERY.ticket}=${ticket}`)
await new Promise((resolve) => client.once('open', resolve))

/** The delay of each word. Words contain the time at which they were sent. */
const delays: number[] = []
client.on('message', (data: Buffer) => {
  // Takes the time once, before the text is parsed, so that parsing doesn't add to the delays.
  const now = performance.now()
  // One message can contain several words, and each gets its own delay: `<10.5><11.2>` read at 12
  // adds 1.5 and 0.8.
  for (const [, said] of data.toString('utf8').matchAll(/<([\d.]+)>/g)) delays.push(now - Number(said))
})

await speak(500, () => wait(10))
/**
 * With 500 delays the index is 475, so 475 words were at least as fast as the one that is
 * reported.
 */
const slow = delays.toSorted((a, b) => a - b)[Math.floor(delays.length * 0.95)]!
report(`at 100 words a second, 95 of 100 take less than ${slow.toFixed(2)} ms`, slow < LIMIT_MS)

const began = performance.now()
await speak(100_000, nextTurn)
/**
 * `speak` returns only after the last word has arrived, so this is the rate of delivery, not of
 * sending. For example, 100,000 words in 4,000 ms are 25,000 a second.
 */
const perSecond = (delays.length / (performance.now() - began)) * 1000
report(`as fast as they come, ${perSecond.toFixed(0)} words a second`, perSecond >= LEAST_PER_SECOND)

await sockets.close()
server.close()
store.close()
await rm(folder, { recursive: true })

async function speak(words: number, pause: () => Promise<unknown>): Promise<void> {
  // Empties the array in place, because the message handler adds to this same array. No word of an
  // earlier run can arrive late, since each run waits for all its words.
  delays.length = 0
  for (let word = 0; word < words; word += 1) {
    const delta = `<${performance.now()}>`
    feed.record(threadId, [{ type: 'content.delta', threadId, itemId: 'a', stream: 'assistant_text', delta }])
    // Gives the event loop a turn after each word. The server and the client run in this same
    // thread, and couldn't pass anything on during a loop without pauses.
    await pause()
  }
  // There is no time limit here: if a word didn't arrive, this would wait forever.
  while (delays.length < words) await wait(1)
}

function report(line: string, isFine: boolean): void {
  console.log(isFine ? line : `${line} (too slow)`)
  if (!isFine) process.exitCode = 1
}
