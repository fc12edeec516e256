import type { Stops } from '../harness/walkStop.ts'
import type { App } from '../harness/withApp.ts'
import { openBrowser, visit } from '../steps/browser.ts'
import { installStandInAdb } from '../world/installStandInAdb.ts'
import { startSite } from '../world/startSite.ts'

async function openShop(app: App): Promise<void> {
  const site = await startSite()
  await openBrowser(app)
  await visit(app, site.address, 'Bakery shop')
  site.close()
}

export const stops: Stops = {
  page: { on: ['desktop', 'phone'], reach: openShop },
  device: {
    on: ['desktop'],
    async reach(app) {
      await openShop(app)
      await app.press(app.page.getByRole('button', { name: 'Browser menu' }))
      await app.press(app.page.getByRole('menuitem', { name: 'Show as on a device' }))
      await app.page.getByRole('toolbar', { name: 'Device' }).waitFor()
    },
  },
  passwords: {
    on: ['desktop'],
    async reach(app) {
      await openShop(app)
      await app.press(app.page.getByRole('button', { name: 'Browser menu' }))
      await app.press(app.page.getByRole('menuitem', { name: 'Passwords' }))
      await app.page.getByText('No saved passwords').waitFor()
    },
  },
  'on-a-phone-by-cable': {
    on: ['desktop', 'browser'],
    prepare: installStandInAdb,
    async reach(app) {
      const { page, press, world } = app
      await app.openThread(world.threads.finished)
      await press(page.getByRole('button', { name: 'Show browser' }))
      await press(page.getByRole('button', { name: 'Devices', exact: true }))
      await press(page.getByRole('button', { name: 'Actions for Pixel 8' }))
      await press(page.getByRole('menuitem', { name: 'Use it' }))
      await page.getByRole('button', { name: 'Screen of the device' }).locator('img').waitFor()
      await press(page.getByRole('button', { name: 'Read the screen as text' }))
      await page.getByText('Button "Order" (clickable)').waitFor()
    },
  },
}
