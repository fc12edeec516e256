import { hasGh } from '../../host/testing/forge/startForge.ts'
import type { TourStops } from '../harness/walkStop.ts'
import { installForgeWithWorkflows, openCiRuns } from '../steps/ciRuns.ts'

const prepare = installForgeWithWorkflows

export const stops: TourStops = hasGh
  ? {
      runs: {
        prepare,
        async reach(app) {
          await openCiRuns(app)
          await app.press(app.page.getByRole('button', { name: /^Tests/ }))
          await app.page.getByRole('button', { name: /Test every push/ }).waitFor()
        },
      },
      run: {
        prepare,
        viewport: { width: 1600, height: 900 },
        async reach(app) {
          const { page, press } = app
          await openCiRuns(app)
          await press(page.getByRole('button', { name: /^Tests/ }))
          await press(page.getByRole('button', { name: /Test every push/ }))
          const detail = page.getByRole('region', { name: 'Workflow run' })
          await press(detail.getByRole('button', { name: /browser/ }))
          await page.getByText('Run browser').waitFor()
        },
      },
      dispatch: {
        prepare,
        async reach(app) {
          const { page, press } = app
          await openCiRuns(app)
          await press(page.getByRole('button', { name: /^Release/ }))
          await press(page.getByRole('button', { name: 'Run workflow' }).last())
          await page.getByText('Which version to publish').waitFor()
        },
      },
    }
  : {}
