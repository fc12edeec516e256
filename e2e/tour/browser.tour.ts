import type { Stops } from '../harness/walkStop.ts'
import type { App } from '../harness/withApp.ts'
import { openBrowser, visit } from '../steps/browser.ts'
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
}
