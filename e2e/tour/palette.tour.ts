/*
 * Shows the command palette without a query, with results and with none. Each stop opens it
 * through `search` and then waits for a text or group that belongs to that outcome.
 */
import type { App } from '../harness/withApp.ts'
import type { TourStops } from '../harness/walkStop.ts'

async function search({ page }: App, query: string) {
  await page.keyboard.press('Control+K')
  await page.getByRole('combobox', { name: 'Search' }).fill(query)
}

export const stops: TourStops = {
  opened: {
    async reach(app) {
      await app.openThread(app.world.threads.inWorktree)
      await search(app, '')
      await app.page.getByRole('group', { name: 'Commands' }).waitFor()
    },
  },
  results: {
    async reach(app) {
      await app.openThread(app.world.threads.finished)
      await search(app, 'read')
      await app.page.getByRole('group', { name: 'Files' }).waitFor()
      // A second wait, because the group of files can appear before the search through the
      // messages is done.
      await app.page.getByText('Messages searched').waitFor()
    },
  },
  'nothing-found': {
    async reach(app) {
      await search(app, 'zzyzx')
      await app.page.getByText('Try fewer or different words.').waitFor()
    },
  },
}
