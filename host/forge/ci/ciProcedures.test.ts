import { expect, it } from 'vitest'
import { hasGh } from '../../testing/forge/startForge.ts'
import { startHostWithForge } from '../../testing/forge/startHostWithForge.ts'

it.skipIf(!hasGh)('reads all jobs of a run, however many pages they fill', async () => {
  const { shop, call } = await startHostWithForge()
  const jobs = Array.from({ length: 230 }, (_, index) => [`on ${index}`, 'success'] as const)
  const { id } = shop.run('main', 'Matrix', Object.fromEntries(jobs))
  const { run } = await call('ghGetWorkflowRun', { runId: id })
  expect(run.jobs.map(({ name }) => name)).toEqual(jobs.map(([name]) => name))
})
