import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { openStore } from '../host/store/openStore.ts'
import { seedWorkingDays } from '../host/testing/seedActivity.ts'
import { startTestHost } from '../host/testing/startTestHost.ts'

/* How long the host takes to answer for everything that its user has done. */

const dataDir = await mkdtemp(join(tmpdir(), 'quorvane-profile-'))
const store = openStore(join(dataDir, 'quorvane.sqlite'))
seedWorkingDays(store, 3 * 365, 128)
const { prompts } = store
  .prepare("SELECT count(*) AS prompts FROM usage_events WHERE kind = 'prompt'")
  .get<{ prompts: number }>()!
store.close()

const host = await startTestHost({ dataDir })
for (const kind of ['core', 'token']) {
  const times: number[] = []
  for (let round = 0; round < 9; round += 1) {
    const start = performance.now()
    await host.client.post(`/api/profile/${kind}-stats`, { utcOffsetMinutes: 60, window: 'all' })
    times.push(performance.now() - start)
  }
  const [first, ...others] = times
  const median = others.sort((a, b) => a - b)[4]!
  console.log(
    `profile, ${kind} statistics over ${prompts} prompts: first ${first!.toFixed()} ms, then ${median.toFixed()} ms (target 200)`,
  )
}
await host.stop()
await rm(dataDir, { recursive: true })
