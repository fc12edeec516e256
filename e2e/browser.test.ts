import { readdirSync } from 'node:fs'
import { expect, onTestFinished } from 'vitest'
import { journey } from './harness/journey.ts'
import { openBrowser, shownPage, tab, visit } from './steps/browser.ts'
import { startSite } from './world/startSite.ts'
import { scripted } from './world/world.ts'

async function openSite() {
  const site = await startSite()
  onTestFinished(site.close)
  return site.address
}

/** Ignores failed requests to the search engine that new tabs show. Tests must not reach it. */
const expectedErrors = [/duckduckgo/]

journey(
  'opens a website beside a thread, and attaches one of its elements to a message',
  { on: ['desktop'], expectedErrors },
  async (app) => {
    const { page, press, world } = app
    const site = await openSite()
    await app.openThread(world.threads.finished)
    await openBrowser(app)
    await visit(app, site, 'Bakery shop')
    await page.keyboard.press('Control+T')
    await page.getByRole('combobox', { name: 'Address' }).and(page.locator(':focus')).waitFor()
    await page.keyboard.type('127.0.0')
    const suggestions = page.getByRole('listbox', { name: 'Suggestions' })
    await press(suggestions.getByText('Bakery shop'))
    await suggestions.waitFor({ state: 'detached' })
    await tab(page, 'Bakery shop').nth(1).waitFor()
    await press(page.getByRole('button', { name: 'Close tab' }).last())
    await tab(page, 'Bakery shop').nth(1).waitFor({ state: 'detached' })

    const at = (x: number, y: number) => shownPage(page).click({ position: { x, y } })
    // Opens the link in a background tab.
    await shownPage(page).click({ position: { x: 35, y: 160 }, button: 'middle' })
    await tab(page, 'Cart').waitFor()
    await at(100, 220)
    await page.keyboard.type('Grüße 1')
    await page.keyboard.press('Backspace')
    await tab(page, 'Grüße').waitFor()
    await at(100, 280)
    await press(page.getByRole('dialog').getByRole('button', { name: 'OK' }))
    await tab(page, 'Ordered').waitFor()

    const { x, y } = (await shownPage(page).boundingBox())!
    // Press an empty place to clear the selection, which the next press would drag.
    await at(300, 100)
    await page.mouse.move(x + 10, y + 76)
    await page.mouse.down()
    await page.mouse.move(x + 200, y + 76, { steps: 4 })
    await page.mouse.up()
    await expect
      .poll(async () => {
        await page.keyboard.press('Control+C')
        return page.evaluate(() => navigator.clipboard.readText())
      })
      .toContain('bread')

    await at(300, 100)
    await page.getByRole('textbox', { name: 'Web page' }).and(page.locator(':focus')).waitFor()
    await page.keyboard.press('Control+F')
    await page.getByRole('textbox', { name: 'Find in page' }).waitFor()
    await page.keyboard.type('bread')
    await page.getByText('1 of 2').waitFor()
    await page.keyboard.press('Escape')

    await press(tab(page, 'Cart'))
    const pick = page.getByRole('button', { name: 'Pick an element' })
    await press(pick)
    await page.getByRole('button', { name: 'Stop picking' }).waitFor()
    await press(page.getByRole('button', { name: 'Browser menu' }))
    await page.getByRole('menu').waitFor()
    await page.keyboard.press('Escape')
    await page.getByRole('menu').waitFor({ state: 'detached' })
    await page.keyboard.press('Escape')
    await press(pick)
    await page.getByRole('button', { name: 'Stop picking' }).waitFor()
    await shownPage(page).hover({ position: { x: 40, y: 40 } })
    await at(40, 40)
    await page.getByText('#cart').waitFor()
    // The composer gets the focus, so that the user can say what to do with the element.
    await page.getByRole('textbox', { name: 'Message', exact: true }).and(page.locator(':focus')).waitFor()
    await press(tab(page, 'Ordered'))

    await page.getByRole('combobox', { name: 'Address' }).fill(`${site}prices`)
    await page.keyboard.press('Enter')
    await press(page.getByRole('button', { name: 'Browser menu' }))
    await press(page.getByRole('menuitem', { name: 'Downloads', exact: true }))
    await page.getByText('prices.csv', { exact: true }).waitFor()
    await expect.poll(() => readdirSync(`${world.home}/Downloads`)).toEqual(['prices.csv'])
    await press(tab(page, 'Ordered'))

    await press(page.getByRole('button', { name: 'Open in full window' }))
    await page.getByRole('button', { name: 'Back to the panel' }).waitFor()
    await page.keyboard.press('Escape')
    await page.getByRole('button', { name: 'Back to the panel' }).waitFor({ state: 'detached' })
    const own = await app.nextWindow(async () => {
      await press(page.getByRole('button', { name: 'Open in full window' }))
      const browser = page.getByRole('group', { name: 'Browser' })
      await press(browser.getByRole('button', { name: 'Open in its own window' }))
    })
    await tab(own.page, 'Ordered').waitFor()
    await page.getByText('The browser is open in its own window').waitFor()
    await own.press(own.page.getByRole('button', { name: 'Back to the main window' })).catch(() => undefined)
    await tab(page, 'Ordered').waitFor()
  },
)

journey(
  "shows the page that an agent browses, lets the user take over, and closes the agent's tabs",
  { on: ['desktop'], expectedErrors },
  async (app) => {
    const { page, press } = app
    const site = await openSite()
    const use = (tool: string, input: object) => ({ mcp: 'browser', tool, input: { ...input } })
    await app.openDraft('bakery')
    await press(page.getByRole('button', { name: 'Add to the message' }))
    await press(page.getByText('Tools', { exact: true }))
    await press(page.getByText('Browser', { exact: true }))
    await page.keyboard.press('Escape')
    await page.keyboard.press('Escape')
    const fill = use('fill', { element: 'input', text: 'Rye' })
    await app.send(scripted('Order some bread', use('open', { url: site }), fill))

    await openBrowser(app)
    const group = page.locator('[data-xv-group]')
    await group.getByText('Order some bread').waitFor()
    await press(tab(page, 'Rye'))
    await tab(page, 'Rye').and(page.locator('[aria-pressed=true]')).waitFor()
    await shownPage(page).click({ position: { x: 100, y: 220 } })
    await page.keyboard.press('End')
    await page.keyboard.type(' rolls')
    await tab(page, 'Rye rolls').waitFor()
    await app.send(scripted('What do I order?', use('get_title', {})))
    await page.getByText('The user has used this page since your last call.').waitFor()

    await press(page.getByRole('button', { name: 'Thread tools' }))
    await press(page.getByRole('menuitem', { name: 'Thread info' }))
    await page.getByRole('img', { name: "The agent's view" }).waitFor()
    await openBrowser(app)
    await group.click({ button: 'right' })
    await press(page.getByRole('menuitem', { name: 'Close group' }))
    await group.waitFor({ state: 'detached' })
  },
)

journey(
  "controls the browser of the host's machine from another device, even after a reload",
  { on: ['phone', 'browser'], expectedErrors },
  async (app) => {
    const { page, press } = app
    const site = await openSite()
    await openBrowser(app)
    await visit(app, site, 'Bakery shop')
    // The web page is as large as its picture in our window, even on a phone, so positions are the same in
    // both.
    const position = { x: 100, y: 220 }
    if (app.windowKind === 'phone') await shownPage(page).tap({ position })
    else await shownPage(page).click({ position })
    // A field must get the focus. Otherwise, a phone would not open its keyboard.
    await page.locator('[role=application] :focus').waitFor({ state: 'attached' })
    await page.keyboard.type('Rye')
    await tab(page, 'Rye').waitFor()
    await app.reload()
    // After a reload, phones still show the browser, but wide windows have closed its panel.
    if (app.windowKind === 'browser') await openBrowser(app)
    await press(page.getByRole('button', { name: 'Reload', exact: true }))
    await tab(page, 'Bakery shop').waitFor()
    await shownPage(page).waitFor()
    if (app.windowKind === 'phone') return
    // The panel slides in over the thread in a window of this width.
    await page.setViewportSize({ width: 900, height: 800 })
    await press(page.getByRole('button', { name: 'Close panel' }))
    await openBrowser(app)
    await press(page.getByRole('button', { name: 'Reload', exact: true }))
    // The web page must cover neither the edge of its panel nor the sidebar that slides in over both.
    await page.setViewportSize({ width: 850, height: 800 })
    const { x, y } = (await shownPage(page).boundingBox())!
    await page.mouse.move(x - 2, y + 300)
    await page.mouse.down()
    await page.mouse.move(x - 250, y + 300, { steps: 5 })
    await page.mouse.up()
    await expect.poll(async () => (await shownPage(page).boundingBox())?.x).toBeLessThan(x - 200)
    await page.keyboard.press('Control+K')
    await page.keyboard.type('Toggle sidebar')
    await press(page.getByRole('option', { name: /^Toggle sidebar/ }))
    await press(page.getByRole('button', { name: 'All projects' }))
    await page.keyboard.press('Escape')
    await press(page.getByRole('button', { name: 'Collapse sidebar' }))
    // If a view of Quorvane fills the window while a web page is shown, the view must cover the web page.
    await press(page.getByRole('button', { name: 'Open in full window' }))
    await page.getByRole('button', { name: 'Back to the panel' }).waitFor()
    await page.keyboard.press('Control+Comma')
    await press(page.getByRole('button', { name: /^Sidebar shortcuts/ }))
  },
)
