import { expect, it } from 'vitest'
import { hasGh } from '../../testing/forge/startForge.ts'
import { startHostWithForge } from '../../testing/forge/startHostWithForge.ts'

it.skipIf(!hasGh)('reads all jobs of a run, however many pages they fill', async () => {
  const { shop, call } = await startHostWithForge()
  // At 100 jobs a page, 230 jobs fill three pages, the last with 30. The comparison covers order
  // as well as completeness.
  const jobs = Array.from({ length: 230 }, (_, index) => [`on ${index}`, 'success'] as const)
  const { id } = shop.run('main', 'Matrix', Object.fromEntries(jobs))
  const { run } = await call('ghGetWorkflowRun', { runId: id })
  expect(run.jobs.map(({ name }) => name)).toEqual(jobs.map(([name]) => name))
})

it.skipIf(!hasGh)('lists the newest 50 runs, or as many as the client requests', async () => {
  const { shop, call } = await startHostWithForge()
  const first = shop.run('main', 'Tests', { unit: 'success' })
  // Together with `first` this makes 130 runs with rising ids. A limit of 150 therefore needs a
  // second page and still returns only 130.
  const later = Array.from({ length: 129 }, (_, index) => ({ ...first, id: first.id + index + 1 }))
  shop.runs.push(...later)
  const idsOf = async (limit?: number) =>
    (await call('ghListWorkflowRuns', { workflowId: first.workflow_id, limit })).runs.map(({ id }) => id)
  const newestFirst = shop.runs.map(({ id }) => id).reverse()
  expect(await idsOf()).toEqual(newestFirst.slice(0, 50))
  expect(await idsOf(150)).toEqual(newestFirst)
})

it.skipIf(!hasGh)('starts a workflow of a repository that was renamed since it was cloned', async () => {
  const { shop, project, call } = await startHostWithForge({
    '.github/workflows/bake.yml': 'on: { workflow_dispatch: { inputs: { bread: {} } } }\n',
  })
  const { id: workflowId } = shop.addWorkflow('Bake')
  shop.formerName = 'team/stall'
  // The remote keeps the former name, so the dispatch succeeds only if the host looks up the
  // current one first.
  project.git('remote', 'set-url', 'origin', 'https://github.com/team/stall.git')
  await call('ghDispatchWorkflow', { workflowId, inputs: { bread: 'rye' } })
  expect(shop.runs).toMatchObject([{ display_title: 'rye' }])
})
