import type { Stops } from '../harness/walkStop.ts'

export const stops: Stops = {
  'threads-in-every-state': {
    live: true,
    reach: ({ page, world }) => page.getByText(world.threads.working.title).first().waitFor(),
  },
  'first-start': { fresh: true, reach: ({ ready }) => ready() },
  conversation: {
    async reach({ page, world, openThread }) {
      await openThread(world.threads.finished)
      await page.getByText('That was the tour.').first().waitFor()
    },
  },
}
