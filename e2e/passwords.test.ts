/*
 * Takes one saved password through its life in the desktop window: saved, hidden, kept when a
 * replacement is cancelled, shown and deleted. The steps share one list and build on each other,
 * so the cancelled replacement must leave the first password in place for the step that shows it.
 */
import { expect } from 'vitest'
import { journey } from './harness/journey.ts'
import { openPasswords, savePassword } from './steps/browser.ts'

journey(
  "saves a website's password, shows it on request, and deletes it",
  { on: ['desktop'], env: { STAND_IN_KEY_STORE: '1' } },
  async (app) => {
    const { page, press } = app
    await openPasswords(app)
    await savePassword(app, { site: 'bakery.example/sign-in', user: 'grace', password: 'Grüße 1' })
    // The site was entered with a path and without a scheme, and the list must show its origin.
    await page.getByText('https://bakery.example', { exact: true }).waitFor()
    expect(await page.getByText('Grüße 1').count()).toBe(0)

    // A second password for the same user name replaces the first only after the user has confirmed.
    const again = savePassword(app, { site: 'bakery.example', user: 'grace', password: 'Other 2' })
    const question = page.getByRole('alertdialog', { name: 'Replace the saved password?' })
    await press(question.getByRole('button', { name: 'Cancel' }))
    await question.waitFor({ state: 'detached' })
    await press(page.getByRole('dialog').getByRole('button', { name: 'Cancel' }))
    await again
    await press(page.getByRole('button', { name: 'Show password' }))
    await page.getByText('Grüße 1').waitFor()
    // Move the pointer away, because the button's tooltip covers the next button.
    await page.mouse.move(400, 600)
    await press(page.getByRole('button', { name: 'Password actions' }))
    await press(page.getByRole('menuitem', { name: 'Delete' }))
    await press(page.getByRole('alertdialog').getByRole('button', { name: 'Delete' }))
    await page.getByText('No saved passwords').waitFor()
  },
)
