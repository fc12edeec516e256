import type { TourStops } from '../harness/walkStop.ts'
import type { App } from '../harness/withApp.ts'
import { openBrowser, openPasswords, savePassword, shownPage, visit } from '../steps/browser.ts'
import { openDevices, takeDevice } from '../steps/devices.ts'
import { addStandInDevices } from '../world/addStandInDevices.ts'
import { installStandInAdb } from '../world/installStandInAdb.ts'
import { startSite } from '../world/startSite.ts'
import { scripted } from '../world/world.ts'

async function openShop(app: App): Promise<void> {
  const site = await startSite()
  await openBrowser(app)
  await visit(app, site.address, 'Bakery shop')
  site.close()
}

export const stops: TourStops = {
  page: { on: ['desktop', 'phone'], reach: openShop },
  device: {
    on: ['desktop'],
    async reach(app) {
      await openShop(app)
      await app.press(app.page.getByRole('button', { name: 'Browser menu' }))
      await app.press(app.page.getByRole('menuitem', { name: 'Show the device toolbar' }))
      await app.page.getByRole('toolbar', { name: 'Device' }).waitFor()
    },
  },
  passwords: {
    on: ['desktop'],
    env: { STAND_IN_KEY_STORE: '1' },
    async reach(app) {
      await openPasswords(app)
      await savePassword(app, { site: 'bakery.example/sign-in', user: 'grace', password: 'Rye 4' })
      const site = 'a-very-long-name-of-a-customers-site.staging.eu-central.example.com'
      await savePassword(app, { site, user: 'grace.hopper@office.example.com', password: 'Oat 5' })
    },
  },
  'passwords-without-key-store': {
    on: ['desktop'],
    async reach(app) {
      await openPasswords(app)
      await app.page.getByText("Passwords can't be saved here").waitFor()
    },
  },
  'device-live': {
    on: ['desktop', 'browser'],
    prepare: addStandInDevices,
    async reach(app) {
      await openDevices(app)
      await takeDevice(app, 'iPhone Duo')
      await app.press(app.page.getByRole('button', { name: 'Half open' }))
      await app.page.locator('[data-fold-angle="90"]').waitFor()
    },
  },
  'device-tools': {
    on: ['browser'],
    prepare: addStandInDevices,
    async reach(app) {
      await openDevices(app)
      await takeDevice(app, 'Pixel 8')
      await app.press(app.page.getByRole('button', { name: 'More actions' }).last())
      await app.press(app.page.getByRole('menuitem', { name: 'Device tools' }))
      await app.page.getByRole('button', { name: /^Light Appearance/ }).waitFor()
    },
  },
  'agent-at-a-page': {
    on: ['desktop', 'browser'],
    async seed(world) {
      const site = await startSite()
      const open = { mcp: 'browser', tool: 'open', input: { url: site.address } }
      await world.addThread({
        title: 'Look over the shop',
        prompt: scripted('Is the shop in order?', open, { say: 'It sells bread.' }),
        config: { model: 'quick', browserMcp: true },
      })
      site.close()
    },
    async reach(app) {
      const { page, press, openThread } = app
      await openThread({ title: 'Look over the shop' })
      if (app.windowKind === 'desktop') {
        await openBrowser(app)
        await page.locator('[data-xv-group]').waitFor()
        await shownPage(page).waitFor()
        return
      }
      await press(page.getByRole('button', { name: 'Thread tools' }))
      await press(page.getByRole('menuitem', { name: 'Thread info' }))
      await page.getByRole('img', { name: "The agent's view" }).waitFor()
    },
  },
  'on-a-phone-by-cable': {
    on: ['desktop', 'browser'],
    prepare: installStandInAdb,
    async reach(app) {
      const { page, press } = app
      await openDevices(app)
      await press(page.getByRole('button', { name: 'Actions for Pixel 8' }))
      await press(page.getByRole('menuitem', { name: 'View and control' }))
      await press(page.getByRole('button', { name: 'Switch to still images' }))
      await page.getByRole('button', { name: 'Device screen' }).locator('img').waitFor()
      await press(page.getByRole('button', { name: 'Read the screen as text' }))
      await page.getByText('Button "Order" (clickable)').waitFor()
    },
  },
}
