/*
 * Measures an update by a paired host, which returns its whole list of 2,000 threads although only one has
 * changed. Only that row's subscriber may be notified, and the window must not stutter.
 */
import { useAppStore } from '../renderer/state/app/store.ts'
import { testProject, testThread } from '../renderer/state/app/testStore.ts'
import { applyRemoteRows } from '../renderer/remote/rows/applyRemoteRows.ts'
import { reconcileRowList } from '../renderer/runtime/catalogSync/rows.ts'
import { remoteServers } from '../renderer/remote/servers/state.ts'

const THREADS = 2000
const ROUNDS = 50
const HOSTS = ['desk', 'laptop']

const projects = [testProject('shop')]
const threads = Array.from({ length: THREADS }, (_, index) => testThread(`t${index}`, { projectId: 'shop' }))

/** Updates the window's threads from a host's answer. Unchanged rows keep their objects. */
function refresh(host: string, answer: typeof threads) {
  const held = remoteServers.getState().runtime[host]?.threads ?? []
  const rows = reconcileRowList(held, answer)
  remoteServers.setState(({ runtime }) => ({
    runtime: { ...runtime, [host]: { status: 'online', projects, threads: rows } },
  }))
  applyRemoteRows(host, projects, rows, { servedThreadIds: new Set(rows.map(({ id }) => id)) })
}
for (const host of HOSTS) refresh(host, threads)

const woken = new Set<string>()
for (let index = 0; index < THREADS * HOSTS.length; index += 1) {
  useAppStore.subscribe(
    (state) => state.threads[index],
    () => woken.add(`thread ${index}`),
  )
}
useAppStore.subscribe(
  (state) => state.projects,
  () => woken.add('project list'),
)

function measure(name: string, expected: string, rowsOf: (round: number) => typeof threads) {
  woken.clear()
  const times = Array.from({ length: ROUNDS }, (_, round) => {
    // Copy the rows, because each answer of a host consists of new objects.
    const rows = structuredClone(rowsOf(round))
    const start = performance.now()
    refresh('desk', rows)
    return performance.now() - start
  }).sort((a, b) => a - b)
  const readers = [...woken].join(' and ') || 'none'
  console.log(
    `${name}: ${times[ROUNDS / 2]!.toFixed(1)} ms (longest ${times.at(-1)!.toFixed(1)}), woke ${readers} of ${THREADS * HOSTS.length + 1} readers`,
  )
  if (readers !== expected) {
    console.error(`  expected ${expected}`)
    process.exitCode = 1
  }
}

measure('nothing changed', 'none', () => threads)
measure('one title changed', 'thread 1000', (round) =>
  threads.with(1000, { ...threads[1000]!, title: `title ${round}` }),
)
