import { expect } from 'vitest'
import { finishRun } from '../host/testing/forge/actionsRoutes.ts'
import { hasGh } from '../host/testing/forge/startForge.ts'
import { journey } from './harness/journey.ts'
import { installForgeWithWorkflows, openCiRuns } from './steps/ciRuns.ts'
import { forgeOf } from './world/forge.ts'

const options = { prepare: installForgeWithWorkflows, expectedErrors: [/status of (422|5\d\d)/] }

if (hasGh) {
  journey('reruns the failed jobs of a workflow run, and deletes the run', options, async (app) => {
    const { page, press, world } = app
    const forge = forgeOf(world)
    const run = forge.bakery.runs.at(-1)!
    await openCiRuns(app)
    await press(page.getByRole('button', { name: /^Tests/ }))
    const detail = page.getByRole('region', { name: 'Workflow run' })
    const outOfOrder = () => ({ status: 502, message: 'Bad gateway' })
    await page.getByText("Can't be run manually").waitFor()
    await page.getByRole('button', { name: 'Test every push' }).waitFor()
    forge.failWhen(outOfOrder)
    await press(page.getByRole('button', { name: 'Test every push' }))
    await detail.getByRole('alert').waitFor()
    forge.failWhen()
    await press(detail.getByRole('button', { name: 'Refresh' }))
    await press(detail.getByRole('button', { name: /browser/ }))
    await detail.getByText('Run browser').waitFor()

    await press(detail.getByRole('button', { name: 'More ways to run again' }))
    await press(page.getByRole('menuitem', { name: 'Run failed jobs again' }))
    await detail.getByText('In progress').first().waitFor()
    expect(run.jobs.map(({ status }) => status)).toEqual(['completed', 'in_progress'])

    // While GitHub is failing, the page must keep what it has loaded, and keep trying.
    forge.failWhen(outOfOrder)
    await page.getByRole('alert').first().waitFor()
    await detail.getByText('Run browser').waitFor()
    forge.failWhen()
    finishRun(run, 'success')
    await detail.getByText('Succeeded').first().waitFor()
    await expect.poll(() => page.getByRole('alert').count()).toBe(0)

    await press(detail.getByRole('button', { name: 'Delete run' }))
    expect(forge.bakery.runs).toContain(run)
    await press(page.getByRole('alertdialog').getByRole('button', { name: 'Delete' }))
    await detail.waitFor({ state: 'detached' })
    await expect.poll(() => forge.bakery.runs).not.toContain(run)
  })

  journey(
    'loads a workflow automatically once the host is back',
    { ...options, on: ['browser', 'phone'], expectedErrors: [/ERR_/] },
    async (app) => {
      const { page, press } = app
      await openCiRuns(app)
      await page.getByRole('button', { name: /^Release/ }).waitFor()
      await app.restartHost(async () => {
        await press(page.getByRole('button', { name: /^Tests/ }))
        await page.getByText('The selected host is offline.').waitFor()
      })
      await page.getByRole('button', { name: 'Test every push' }).waitFor()
      await expect.poll(() => page.getByRole('alert').count()).toBe(0)
    },
  )

  journey(
    'runs a workflow manually with its inputs, and cancels it',
    { ...options, on: ['browser', 'phone'] },
    async (app) => {
      const { page, press, world } = app
      const { bakery } = forgeOf(world)
      const withoutHands = { '.github/workflows/release.yml': 'name: Release\non: push\njobs: {}\n' }
      bakery.commit('loyalty', 'Release with each push', withoutHands)
      await openCiRuns(app)
      await press(page.getByRole('button', { name: /^Release/ }))
      const form = page.getByRole('dialog', { name: 'Run Release' })
      await press(page.getByRole('button', { name: 'Run workflow' }).last())
      const start = form.getByRole('button', { name: 'Run', exact: true })
      const version = form.getByRole('textbox', { name: 'Which version to publish' })
      await version.fill(' ')
      await press(start)
      await form.getByRole('alert').waitFor()

      await press(form.getByRole('button', { name: /^Branch/ }))
      await press(page.getByRole('dialog', { name: 'Branch' }).getByText('fewer-fonts'))
      await form.getByText('This branch does not have the workflow').waitFor()
      await press(form.getByRole('button', { name: /^Branch/ }))
      await press(page.getByRole('dialog', { name: 'Branch' }).getByText('loyalty'))
      await form.getByText("This workflow can't be run manually on this branch.").waitFor()
      await press(form.getByRole('button', { name: /^Branch/ }))
      await press(page.getByRole('dialog', { name: 'Branch' }).getByText('main', { exact: true }))

      await version.fill('2.1')
      await app.reload()
      if (app.windowKind !== 'phone') await openCiRuns(app)
      await expect.poll(() => version.inputValue()).toBe('2.1')
      await press(form.getByText('Only try it'))
      await page.route('**/api/**', (route) => {
        if (!route.request().postData()?.includes('ghDispatchWorkflow')) return route.fallback()
        return void route.fetch().catch(() => undefined)
      })
      await press(start)
      const started = { event: 'workflow_dispatch', head_branch: 'main' }
      await expect.poll(() => bakery.runs.at(-1)).toMatchObject(started)
      // Reload before the page shows that the run has started. The new page must not offer to start it again.
      await app.reload()
      if (app.windowKind !== 'phone') await openCiRuns(app)
      await press(page.getByRole('button', { name: /^Release/ }))
      await press(page.getByRole('button', { name: '2.1, beta, 3, false' }))
      await form.waitFor({ state: 'detached' })

      if (app.windowKind === 'phone') {
        await press(page.getByRole('button', { name: 'Run actions' }))
        await press(page.getByRole('button', { name: 'Cancel run' }))
      } else await press(page.getByRole('button', { name: 'Cancel', exact: true }))
      await page.getByText('Cancelled').first().waitFor()
    },
  )
}
