import type { App } from '../harness/withApp.ts'
import { installForge } from '../world/forge.ts'
import type { Place } from '../world/place.ts'

const RELEASE = `name: Release
on:
  push:
    tags: ['v*']
  workflow_dispatch:
    inputs:
      version: { description: Which version to publish, required: true }
      channel: { type: choice, options: [beta, stable] }
      retries: { type: number, default: 3 }
      dry_run: { type: boolean, description: Only try it, default: 'true' }
jobs: {}
`

/**
 * Adds a fake GitHub, on which the bakery project has CI workflows, one of which users can start by hand, and
 * a failed run on its main branch. Meant for `prepare`.
 */
export async function installForgeWithWorkflows(place: Place) {
  const { bakery } = await installForge(place)
  const named = (name: string) => `name: ${name}\non: [push, pull_request]\njobs: {}\n`
  bakery.commit('main', 'Test every push', {
    '.github/workflows/release.yml': RELEASE,
    '.github/workflows/tests.yml': named('Tests'),
    '.github/workflows/lint.yml': named('Lint'),
  })
  bakery.addWorkflow('Release')
  bakery.run('main', 'Tests', { unit: 'success', browser: 'failure' })
}

/** Opens the CI runs of a project from the list of threads, through the menu of one of its threads. */
export async function openCiRuns(app: App): Promise<void> {
  const { page, press, windowKind } = app
  const item = (name: string) =>
    windowKind === 'phone'
      ? page.getByRole('button', { name, exact: true }).last()
      : page.getByRole('menuitem', { name })
  await app.openContextMenu(page.getByText('Explain the cart').first())
  await press(item('Git'))
  await press(item('CI runs'))
  await page.getByRole('button', { name: /^Release/ }).waitFor()
}
