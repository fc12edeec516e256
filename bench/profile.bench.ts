import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { openStore } from '../host/store/openStore.ts'
import { seedWorkingDays } from '../host/testing/seedActivity.ts'
import { startTestHost } from '../host/testing/startTestHost.ts'

/* Measures how long the host needs for the statistics of everything that its user has done. */

const dataDir = await mkdtemp(join(tmpdir(), 'quorvane-profile-'))
const store = openStore(join(dataDir, 'quorvane.sqlite'))
seedWorkingDays(store, 3 * 365, 128)
const { prompts } = store
  .prepare("SELECT count(*) AS prompts FROM usage_events WHERE kind = 'prompt'")
  .get<{ prompts: number }>()!
store.close()

const host = await startTestHost({ dataDir })
async function time(kind: string): Promise<number> {
  const start = performance.now()
  await host.client.post(`/api/profile/${kind}-stats`, { utcOffsetMinutes: 60, window: 'all' })
  return performance.now() - start
}
for (const kind of ['core', 'token']) {
  // The host stores the sums of past days for the token statistics, so only the first request has to read all
  // records.
  const first = await time(kind)
  await host.restart()
  const started = await time(kind)
  const times: number[] = []
  for (let round = 0; round < 8; round += 1) times.push(await time(kind))
  const median = times.sort((a, b) => a - b)[4]!
  const figures = [first, started, median].map((ms) => ms.toFixed())
  console.log(
    `profile, ${kind} statistics over ${prompts} prompts: ever first ${figures[0]} ms, first after a start ${figures[1]} ms, then ${figures[2]} ms (target 200)`,
  )
}
await host.stop()
await rm(dataDir, { recursive: true })
