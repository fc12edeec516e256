import { expect } from 'vitest'
import { journey } from './harness/journey.ts'

journey(
  'changes the model and the effort of a thread, and nothing else',
  { on: ['desktop', 'browser', 'phone'] },
  async (app) => {
    const { page, press, world } = app
    const thread = world.threads.starred
    const control = (name: string) => page.getByRole('button', { name, exact: true })
    const steady = page.getByRole('option', { name: /^Steady,/ })
    await app.openThread(thread)
    await app.enterComposer()

    await press(control('Model'))
    await page.getByRole('combobox', { name: 'Search models' }).fill('reading')
    await press(steady.getByRole('button', { name: 'Add to favourites' }))
    await press(steady)
    await expect.poll(() => control('Model').textContent()).toContain('Steady')

    await press(control('Effort'))
    await press(page.getByRole('dialog').getByText('High'))
    await expect.poll(() => control('Effort').textContent()).toContain('High')
    await page.getByText('Ask first').first().waitFor({ state: 'attached' })

    await app.reload()
    await app.enterComposer()
    await press(control('Model'))
    await steady.getByRole('button', { name: 'Remove from favourites' }).waitFor()
  },
)
