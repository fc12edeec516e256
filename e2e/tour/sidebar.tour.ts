/*
 * Shows the sidebar's lists, menus and filter, and what takes their place on a phone. Rows are
 * found through `threadRow`, by the world's own threads. Several stops choose a locator or an
 * action by the kind of window, because the same command can be a menu item in one and a button in
 * another.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { TourStops } from '../harness/walkStop.ts'
import { chooseListView, threadRow } from '../steps/sidebar.ts'

export const stops: TourStops = {
  'flat-list': {
    live: true,
    async reach(app) {
      const row = threadRow(app, app.world.threads.inWorktree)
      // A phone has no pointer to hover with, so there it is enough that the row is shown.
      await (app.windowKind === 'phone' ? row.waitFor() : row.hover())
    },
  },
  'grouped-with-menu': {
    on: ['desktop'],
    // Adds another thread with the path of the existing worktree, so that two threads share it in
    // the grouped list.
    seed: (world) =>
      world.addThread({
        title: 'Print gift cards',
        prompt: 'Hello',
        worktreePath: world.worktree.path,
        worktreeBranch: 'gift-cards',
      }),
    async reach(app) {
      await chooseListView(app, 'Grouped by project')
      await app.openContextMenu(threadRow(app, app.world.threads.starred))
      // The menu offers "Unstar" because the thread is starred. Another thread wouldn't get the
      // stop past this line.
      await app.page.getByRole('menuitem', { name: 'Unstar' }).waitFor()
    },
  },
  'worktree-to-delete': {
    alone: true,
    // The file is written straight into the worktree and never committed, so deleting the worktree
    // would lose it. The stop waits for its name in the question.
    seed: ({ worktree }) => writeFileSync(join(worktree.path, 'orders.log'), 'nowhere else'),
    async reach(app) {
      const { page, press, windowKind, world } = app
      await app.openContextMenu(threadRow(app, world.threads.inWorktree))
      // The context menu consists of buttons on a phone and of menu items elsewhere.
      const role = windowKind === 'phone' ? 'button' : 'menuitem'
      await press(page.getByRole(role, { name: 'Delete', exact: true }))
      await page.getByText('orders.log').waitFor()
    },
  },
  filter: {
    async reach({ page, press }) {
      // The button has one of two names, and the anchors keep longer names from matching.
      await press(page.getByRole('button', { name: /^(Filter|All projects)$/ }))
      // `pressed: true` finds the project while it is switched on, so the press leaves it out of
      // the list.
      await press(page.getByRole('button', { name: /^handbook/, pressed: true }))
    },
  },
  rail: {
    on: ['browser', 'desktop'],
    live: true,
    async reach({ page, press }) {
      await press(page.getByRole('button', { name: 'Collapse sidebar' }))
      await page.getByRole('button', { name: 'Expand sidebar' }).waitFor()
    },
  },
  'new-thread-on-a-phone': {
    on: ['phone'],
    async reach({ page, press }) {
      // The message is only written and not sent, so no thread is started.
      await press(page.getByRole('button', { name: /^New thread in/ }))
      await page.getByRole('textbox', { name: 'Message', exact: true }).fill('Add rye bread')
    },
  },
  'projects-on-a-phone': {
    on: ['phone'],
    async reach({ page, press }) {
      await press(page.getByRole('button', { name: 'More', exact: true }))
      await press(page.getByRole('button', { name: 'Projects', exact: true }))
      await page.getByRole('button', { name: /^handbook / }).waitFor()
    },
  },
}
