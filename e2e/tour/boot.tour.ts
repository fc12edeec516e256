import type { TourStops } from '../harness/walkStop.ts'

export const stops: TourStops = {
  'crash-screen': {
    alone: true,
    expectedErrors: [/The oven is on fire/],
    async reach({ page }) {
      await page.evaluate(`void setTimeout(() => { throw new Error('The oven is on fire') })`)
      await page.getByRole('button', { name: 'Copy report' }).waitFor()
    },
  },
}
