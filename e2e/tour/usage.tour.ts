import type { TourStops } from '../harness/walkStop.ts'
import { goToSetting } from '../steps/settings.ts'
import { showAccountLimits } from '../steps/usage.ts'

export const stops: TourStops = {
  panel: {
    on: ['browser', 'phone'],
    async reach(app) {
      const { page, press, windowKind } = app
      await showAccountLimits(app)
      if (windowKind === 'phone') {
        await press(page.getByRole('button', { name: 'More', exact: true }))
        await press(page.getByText('Usage', { exact: true }).last())
      } else {
        await press(page.getByRole('button', { name: 'Usage of Claude', exact: true }))
      }
      await page.getByText('ada@example.com').first().waitFor()
    },
  },
  settings: {
    on: ['browser', 'phone'],
    async reach(app) {
      await showAccountLimits(app)
      await goToSetting(app, 'Usage in the sidebar', 'usage.showInSidebar')
      await app.page.getByText('81%').first().waitFor()
    },
  },
  'above-the-composer': {
    on: ['phone'],
    async reach(app) {
      await app.openThread(app.world.threads.starred)
      await app.press(app.page.getByRole('button', { name: 'Usage of Practice agent' }))
      await app.page.getByText('No limits reported').waitFor()
    },
  },
  'news-line': {
    on: ['browser', 'desktop'],
    async reach({ page, press }) {
      await press(page.getByRole('button', { name: 'New thread' }).first())
      await page.locator('[data-news-item]').waitFor()
    },
  },
}
