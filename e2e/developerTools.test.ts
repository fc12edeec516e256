import { expect, onTestFinished } from 'vitest'
import { journey } from './harness/journey.ts'
import { openBrowser, shownPage, tab, visit } from './steps/browser.ts'
import { startSite } from './world/startSite.ts'

journey("opens the browser's developer tools for a web page", { on: ['desktop'] }, async (app) => {
  const { page, press } = app
  const site = await startSite()
  onTestFinished(site.close)
  await app.setAppearance('dark')
  await openBrowser(app)
  await visit(app, site.address, 'Bakery shop')
  const button = page.getByRole('button', { name: 'Developer tools' })
  const pressed = () => button.getAttribute('aria-pressed')
  const [tools] = await Promise.all([page.context().waitForEvent('page'), press(button)])
  await tools.getByRole('tab', { name: 'Console' }).first().click()
  // Wait until the developer tools have connected to the page. Before that, they ignore typed text.
  await tools.getByText('top', { exact: true }).first().waitFor()
  await tools.getByRole('textbox', { name: 'Console prompt' }).click()
  // The page must have the same colour scheme as the window around it.
  await tools.keyboard.type(
    'document.title = matchMedia("(prefers-color-scheme: dark)").matches && "Sold out"',
  )
  await tools.keyboard.press('Enter')
  await tab(page, 'Sold out').waitFor()

  await Promise.all([tools.waitForEvent('close'), press(button)])
  await expect.poll(pressed).toBe('false')
  // The page must still work after the tools have closed.
  await shownPage(page).click({ position: { x: 100, y: 220 } })
  await page.keyboard.type('Rye')
  await tab(page, 'Rye').waitFor()

  const [again] = await Promise.all([page.context().waitForEvent('page'), press(button)])
  await Promise.all([
    again.waitForEvent('close'),
    press(page.getByRole('button', { name: 'Close tab' }).first()),
  ])
})
