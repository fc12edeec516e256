/*
 * Runs five rounds, each adding one time to each of three lists: a thread started cold, one
 * started after a prewarm, and a second prompt in that thread. The order within a round is part of
 * the method, because each step relies on the agent that the step before it left behind. The
 * medians then feed one ratio.
 */
import { setTimeout as wait } from 'node:timers/promises'
import { withApp } from '../e2e/harness/withApp.ts'
import type { Place } from '../e2e/world/place.ts'
import { installStandInAgent } from '../e2e/world/standInAgent.ts'

/* Measures the time from sending to the complete answer, with an agent that starts slowly. */

const START_MS = 2900
/** The time that a model needs for a short answer. */
const ANSWER_MS = 1000
const RUNS = 5

const prepare = (place: Place) =>
  installStandInAgent(place, 'gemini', { models: { large: 'Large' }, says: 'Hello', startMs: START_MS })

await withApp('browser', { prepare }, async ({ world }) => {
  const { location: projectLocation } = await world.addProject(world.projects.bakery.path)
  const start = () =>
    world.addThread({ title: 'First', prompt: 'Hello', agentKind: 'gemini', config: { model: 'large' } })
  const timings = { cold: [] as number[], prewarmed: [] as number[], running: [] as number[] }
  async function time<Result>(all: number[], work: () => Promise<Result>): Promise<Result> {
    const before = performance.now()
    const result = await work()
    all.push(performance.now() - before)
    return result
  }
  for (let run = 0; run < RUNS; run += 1) {
    await time(timings.cold, start)
    await world.client.call('prewarmAgent', { projectLocation, agentKind: 'gemini' })
    // Lasts 3900 ms, longer than the 2900 ms start, so that no remaining start time counts as
    // prewarmed.
    await wait(START_MS + 1000)
    const thread = await time(timings.prewarmed, start)
    await time(timings.running, () => world.prompt(thread, 'Again'))
  }
  const median = (all: number[]) => all.toSorted((a, b) => a - b)[Math.floor(all.length / 2)] ?? NaN
  for (const [what, all] of Object.entries(timings)) console.log(`${what}: ${median(all).toFixed(0)} ms`)
  const ratio = (median(timings.prewarmed) + ANSWER_MS) / (median(timings.running) + ANSWER_MS)
  console.log(
    `prewarmed against running, with ${ANSWER_MS} ms added for a model: ${ratio.toFixed(2)} (target 1.2)`,
  )
})
