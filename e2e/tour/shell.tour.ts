/*
 * Shows the window as a whole: split panes, menus, the threads of the sidebar, the first start and
 * a finished conversation. The stops rely on the threads that the world already has and seed none
 * of their own. `first-start` is marked `fresh` and only waits for the app to be ready.
 */
import type { TourStops } from '../harness/walkStop.ts'
import { dropOn, holdOver, paneOf, sidebarRow } from '../steps/panes.ts'

export const stops: TourStops = {
  panes: {
    alone: true,
    on: ['browser', 'desktop'],
    viewport: { width: 1920, height: 1080 },
    async reach({ page, world, openThread }) {
      const { finished, starred, failed, inWorktree } = world.threads
      await openThread(finished)
      // The point near the right edge puts the second pane beside the first. The next drop aims at
      // the bottom of that second pane, so the order of the two can't change.
      await dropOn(page, sidebarRow(page, starred), paneOf(page, finished), { x: 0.95, y: 0.5 })
      await dropOn(page, sidebarRow(page, failed), paneOf(page, starred), { x: 0.5, y: 0.95 })
      await paneOf(page, failed).waitFor()
      // The row is held over the pane and not dropped, so the stop shows the drag while it is
      // going on.
      await holdOver(page, sidebarRow(page, inWorktree), paneOf(page, starred), { x: 0.5, y: 0.5 })
    },
  },
  'list-view-menu': {
    on: ['browser', 'desktop'],
    async reach({ page, press }) {
      await press(page.getByRole('button', { name: 'Thread list view' }))
      await page.getByRole('menuitemradio', { name: 'Manual order' }).waitFor()
    },
  },
  'thread-actions': {
    on: ['phone'],
    async reach({ page, world, press, openThread }) {
      await openThread(world.threads.finished)
      await press(page.getByRole('button', { name: 'Thread actions' }))
      await page.getByRole('button', { name: 'Project terminal' }).waitFor()
    },
  },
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
