/*
 * Changes a thread's model and effort in the composer and marks the model as a favourite on the
 * way. A reload then shows whether the favourite was kept.
 */
import { expect } from 'vitest'
import { journey } from './harness/journey.ts'
import { picker } from './steps/picker.ts'

journey(
  'changes the model and the effort of a thread, and nothing else',
  { on: ['desktop', 'browser', 'phone'] },
  async (app) => {
    const { page, press, world } = app
    const thread = world.threads.starred
    const control = (name: string) => picker(page, name)
    const steady = page.getByRole('option', { name: /^Steady practice,/ })
    // The favourite button belongs to a group beside the option, not to the option itself. The
    // comma in the pattern keeps longer model names from matching.
    const besideSteady = page.getByRole('group', { name: /^Steady practice,/ }).first()
    await app.openThread(thread)
    await app.enterComposer()

    await press(control('Model'))
    await page.getByRole('combobox', { name: 'Search models' }).fill('reading')
    await press(besideSteady.getByRole('button', { name: 'Add to favourites' }))
    await press(steady)
    await expect.poll(() => control('Model').textContent()).toContain('Steady')

    await press(control('Effort'))
    await press(page.getByRole('dialog').getByText('High'))
    await expect.poll(() => control('Effort').textContent()).toContain('High')
    // This choice wasn't touched and must remain. Narrow windows may hide it, so being in the page
    // is enough.
    await page.getByText('Ask first').first().waitFor({ state: 'attached' })

    await app.reload()
    await app.enterComposer()
    await press(control('Model'))
    await besideSteady.getByRole('button', { name: 'Remove from favourites' }).waitFor()
  },
)
