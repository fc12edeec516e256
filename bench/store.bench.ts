/*
 * Measures updates in a store of 2,000 threads and 5,000 items, all of them visible. Fails if the growth of
 * one message notifies other rows than its own. The printed times should be far below that of a frame.
 */
import { createTestStore, testThread } from '../renderer/state/app/testStore.ts'

const THREADS = 2000
const ITEMS = 5000
const UPDATES = 500

const store = await createTestStore({
  threads: Array.from({ length: THREADS }, (_, index) => testThread(`t${index}`)),
})
const { applyRuntimeEvents, updateThreadRuntime } = store.getState()
const itemIds = Array.from({ length: ITEMS }, (_, index) => `i${index}`)
applyRuntimeEvents(
  't0',
  itemIds.map((itemId) => ({
    type: 'item.started',
    threadId: 't0',
    itemId,
    itemType: 'assistant_message',
    payload: {},
  })),
)

/**
 * Counts the calls for each reader since `measure` last emptied the map. The seeding above wakes
 * nobody, because the readers subscribe after it.
 */
const woken = new Map<string, number>()
const wake = (reader: string) => () => woken.set(reader, (woken.get(reader) ?? 0) + 1)
for (const id of itemIds) {
  store.subscribe((state) => state.runtimeItemsByIdByThread.t0?.[id], wake(`item ${id}`))
}
for (let index = 0; index < THREADS; index += 1) {
  store.subscribe((state) => state.threads[index], wake(`thread ${index}`))
}
store.subscribe((state) => state.runtimeItemIdsByThread.t0, wake('item list'))
store.subscribe((state) => state.threads, wake('thread list'))

/**
 * Runs `update` 500 times and prints the mean, so 25 ms in total is shown as 50 µs. It checks
 * which readers woke in any of the rounds, but not how often.
 */
function measure(name: string, expected: string[], update: (round: number) => void) {
  woken.clear()
  const start = performance.now()
  for (let round = 0; round < UPDATES; round += 1) update(round)
  const microseconds = ((performance.now() - start) * 1000) / UPDATES
  const readers = [...woken.keys()].sort()
  console.log(
    `${name}: ${microseconds.toFixed(0)} µs, woke ${readers.join(' and ') || 'none'} of ${ITEMS + THREADS + 2} readers`,
  )
  // `readers` is sorted as text, so `expected` has to be given in that order, too: `thread 1000`
  // before `thread list`. Setting just the exit code lets the later measurements run.
  if (readers.join() !== expected.join()) {
    console.error(`  expected ${expected.join(' and ') || 'none'}`)
    process.exitCode = 1
  }
}

measure('a word of an answer', ['item i2500'], () =>
  applyRuntimeEvents('t0', [
    { type: 'content.delta', threadId: 't0', itemId: 'i2500', stream: 'assistant_text', delta: 'word ' },
  ]),
)
// The status alternates, so that successive rounds differ. Round 499 is odd and leaves `t1000` at
// `working`, which the next measurement reports again. That one must therefore stay after this
// one.
measure('a status of a thread', ['thread 1000', 'thread list'], (round) =>
  updateThreadRuntime('t1000', {
    status: round % 2 === 0 ? 'needs_approval' : 'working',
    attention: 'none',
    canResumeWithConfig: true,
  }),
)
measure('a report without news', [], () =>
  updateThreadRuntime('t1000', { status: 'working', attention: 'none', canResumeWithConfig: true }),
)
