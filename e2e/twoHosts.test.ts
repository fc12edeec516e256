import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished } from 'vitest'
import { journey } from './harness/journey.ts'
import { openBrowser, shownPage, visit } from './steps/browser.ts'
import { chooseFile } from './steps/files.ts'
import { pairWithHost } from './steps/hosts.ts'
import { openSettingsPage } from './steps/remoteAccess.ts'
import { startSite } from './world/startSite.ts'
import { installOpener, lastOpened } from './world/systemOpener.ts'
import { scripted } from './world/world.ts'

journey(
  'shows two hosts in one window, works while one is offline, and forgets a removed host',
  { on: ['browser', 'desktop'], expectedErrors: [/ERR_|WebSocket connection|409.*\/send/] },
  async (app) => {
    const { page, press } = app
    const other = await app.startOtherHost()
    const tax = await other.world.addThread({ title: 'Count the flour', prompt: 'Hello' })
    const link = await other.pairingLink()
    const row = await pairWithHost(app, link)
    await openSettingsPage(app, 'Hosts')
    await press(row.getByRole('button', { name: 'Actions' }))
    await press(page.getByRole('menuitem', { name: 'Rename' }))
    await page.getByRole('textbox', { name: 'Name' }).fill('Under the roof')
    await page.keyboard.press('Enter')

    if (app.windowKind === 'browser') {
      // The chosen machine must survive a reload, which phones do whenever the user was away for a while.
      await press(page.getByRole('button', { name: 'Skills', exact: true }).last())
      await press(page.getByRole('button', { name: /Machine:/ }))
      await press(page.getByRole('option', { name: 'Under the roof' }))
      await app.reload()
      await openSettingsPage(app, 'Skills')
      await page.getByRole('button', { name: /Machine: Under the roof/ }).waitFor()
    }
    await press(page.getByRole('button', { name: 'Back to app' }))
    await app.openThread(tax)
    await app.send('And the sugar?')
    await expect
      .poll(async () => JSON.stringify(await other.world.client.get(`/api/threads/${tax.id}/history`)))
      .toContain('sugar')
    await app.openThread(app.world.threads.finished)
    await other.end()
    await app.send('Still there?')
    await page.getByText('Still there?').last().waitFor()

    await openSettingsPage(app, 'Hosts')
    await row.getByText('Offline').waitFor()
    await press(row.getByRole('button', { name: 'Actions' }))
    await press(page.getByRole('menuitem', { name: 'Remove' }))
    await press(page.getByRole('alertdialog').getByRole('button', { name: 'Remove' }))
    await row.waitFor({ state: 'detached' })
    await press(page.getByRole('button', { name: 'Back to app' }))
    await page.getByText(tax.title, { exact: true }).first().waitFor({ state: 'detached' })
    const { host } = new URL(link)
    await expect.poll(() => page.evaluate(() => JSON.stringify(localStorage))).not.toContain(host)
    await app.reload()
    expect(await page.getByText(tax.title, { exact: true }).count()).toBe(0)
  },
)

journey(
  'uploads files and picked elements to an agent on another machine, and downloads its files',
  { on: ['desktop'], prepare: installOpener },
  async (app) => {
    const { page, press, world } = app
    const other = await app.startOtherHost()
    await pairWithHost(app, await other.pairingLink())
    // The window can only learn of this thread through an event.
    const far = await other.world.addThread({ title: 'In the attic', prompt: 'Hello' })
    await app.openThread(far)

    const notes = join(world.home, 'notes.txt')
    writeFileSync(notes, 'Oat')
    await press(page.getByRole('button', { name: 'Add to the message' }))
    await chooseFile(app, notes, () => press(page.getByText('Attach files')))
    await page.getByText('notes.txt').waitFor()
    const site = await startSite()
    onTestFinished(site.close)
    await openBrowser(app)
    await visit(app, site.address, 'Bakery shop')
    await press(page.getByRole('button', { name: 'Pick an element' }))
    await page.getByRole('button', { name: 'Stop picking' }).waitFor()
    await shownPage(page).click({ position: { x: 60, y: 280 } })
    await page.getByText('body > button').waitFor()
    const prices = join(other.world.home, 'prices.zip')
    writeFileSync(prices, 'Rye')
    await app.send(scripted('What does this cost?', { say: `See the [price list](${prices}).` }))

    type Message = { type: string; payload: { content: { path?: string }[] } }
    const sentFiles = async () => {
      const history = `/api/threads/${far.id}/history`
      const { runtimeItems } = await other.world.client.get<{ runtimeItems: Message[] }>(history)
      const message = runtimeItems.findLast(({ type }) => type === 'user_message')
      return message?.payload.content.flatMap(({ path }) => path ?? []) ?? []
    }
    await expect.poll(async () => (await sentFiles()).length).toBe(2)
    const files = await sentFiles()
    expect(files.filter((path) => !path.startsWith(other.world.dataDir))).toEqual([])
    expect(readFileSync(files[0]!, 'utf8')).toBe('Oat')

    await press(page.getByRole('button', { name: 'price list' }))
    await expect.poll(() => lastOpened(world)).toContain('http')
    // A browser would refuse the host's own address because of the certificate, as this request does.
    expect(await (await fetch(lastOpened(world))).text()).toBe('Rye')
  },
)

journey(
  'hides a terminal of another machine when the user goes to a thread of the same project on this one',
  { on: ['desktop'] },
  async (app) => {
    const { page, world } = app
    const other = await app.startOtherHost()
    const far = await other.world.addThread({ title: 'Under the roof', prompt: 'Hello' })
    await pairWithHost(app, await other.pairingLink())
    await app.openThread(far)
    const terminal = page.locator('[data-terminal-id]').filter({ visible: true })
    await page.keyboard.press('Control+Backquote')
    await terminal.waitFor()
    const machine = page.getByRole('region', { name: 'Terminal' }).getByText('attic', { exact: true })
    await machine.waitFor()

    await app.openThread(world.threads.finished)
    await terminal.waitFor({ state: 'hidden' })
    await page.keyboard.press('Control+Backquote')
    await terminal.click()
    await page.keyboard.type('touch typed-here\n')
    await expect.poll(() => existsSync(join(world.projects.bakery.path, 'typed-here'))).toBe(true)

    expect(await machine.count()).toBe(0)
    await app.openThread(far)
    await machine.waitFor()
  },
)
