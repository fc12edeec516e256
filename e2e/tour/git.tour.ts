/*
 * Drives the git review panel into the states that the tour visits, from a plain diff to a project
 * without a repository. Every `reach` starts with `openReview`, and all but the one of `comment`
 * end by waiting for something that appears only in the wanted state. Every stop with a `seed`
 * changes a repository on disk, and each of them also sets `alone`.
 */
import { rmSync } from 'node:fs'
import { join } from 'node:path'
import type { WindowKind } from '../harness/appWindow.ts'
import type { TourStops } from '../harness/walkStop.ts'
import { applyPatchInVain, fileRow, mergeWithConflict, openFullReview, openReview } from '../steps/git.ts'
import { hoverAndClick } from '../steps/hoverUntil.ts'
import { installStandInAgent } from '../world/standInAgent.ts'

const WIDE: WindowKind[] = ['browser', 'desktop']

export const stops: TourStops = {
  changes: {
    async reach(app) {
      await openReview(app)
      await app.press(fileRow(app, 'Changes', 'src/cart.ts'))
      // Waits for a drawn diff line, not just for the panel, so the stop isn't reached while the
      // diff is still empty.
      await app.page.locator('.quorvane-git-review-panel .diff-line').first().waitFor()
    },
  },
  comment: {
    on: WIDE,
    async reach(app) {
      await openReview(app)
      await app.press(fileRow(app, 'Changes', 'src/cart.ts'))
      const line = app.page.locator('.diff-line', { hasText: 'sum - discountFor' })
      // The button is looked up inside the line, so the helper gets both: the line to hover over
      // and the button to click.
      await hoverAndClick(line, line.getByRole('button'), { position: { x: 100, y: 8 } })
      await app.page.getByRole('textbox', { name: /^Comment on line/ }).fill('Never below zero, please.')
    },
  },
  'full-window': {
    on: WIDE,
    async reach(app) {
      await openReview(app)
      await openFullReview(app)
      // The key narrows the wait to one file. A line of another file's diff wouldn't end it.
      await app.page.locator('[data-diff-key="u:src/legacyPrices.ts"] .diff-line').first().waitFor()
    },
  },
  conflict: {
    alone: true,
    seed: mergeWithConflict,
    async reach(app) {
      await openReview(app)
      await app.press(fileRow(app, 'Conflicts', 'src/products.ts'))
      // Git ends a conflict block with this marker, so seeing it means that the conflicted text is
      // on the page.
      await app.page.getByText('>>>>>>>').waitFor()
    },
  },
  patch: {
    alone: true,
    seed: applyPatchInVain,
    async reach(app) {
      await openReview(app)
      await app.page.getByText("A patch doesn't apply").waitFor()
    },
  },
  'silent-writer': {
    on: ['browser', 'phone'],
    prepare: (place) => installStandInAgent(place, 'gemini', { models: { one: 'One' }, isSilent: true }),
    async reach(app) {
      await openReview(app)
      await app.press(app.page.getByRole('button', { name: 'Commit and push' }))
      await app.page.getByRole('button', { name: 'Stop', exact: true }).waitFor()
    },
  },
  'held-programs': {
    alone: true,
    // This only defines the filter. Git runs it for paths whose attributes name `prices`, when
    // their content goes into the index, with `%f` replaced by the path.
    seed: ({ projects }) =>
      projects.bakery.git('config', 'filter.prices.clean', './tools/clean-prices --in %f'),
    async reach(app) {
      await openReview(app)
      // `..` steps from the message to its parent element, so this finds the button beside the
      // message and no other whose name contains "Review".
      await app.press(
        app.page
          .getByText('blocked until you allow them')
          .locator('..')
          .getByRole('button', { name: 'Review' }),
      )
      await app.page.getByText('./tools/clean-prices').waitFor()
    },
  },
  'worktree-to-merge': {
    alone: true,
    seed: ({ worktree }) => worktree.commit('Explain gift cards', {}),
    async reach(app) {
      await openReview(app, app.world.threads.inWorktree)
      // Without `disabled: false`, a button that is shown but can't be used yet would end the wait
      // too early.
      await app.page.getByRole('button', { name: 'Merge into main', disabled: false }).waitFor()
    },
  },
  'file-sheet': {
    on: ['phone'],
    async reach(app) {
      await openReview(app)
      await app.openContextMenu(fileRow(app, 'Changes', 'src/cart.ts'))
      await app.page.getByRole('button', { name: 'Discard changes' }).waitFor()
    },
  },
  'no-repository': {
    alone: true,
    on: WIDE,
    // The project's files stay and only git's data goes. Without `force`, this throws if `.git` is
    // already missing.
    seed: ({ projects }) => rmSync(join(projects.bakery.path, '.git'), { recursive: true }),
    async reach(app) {
      await openReview(app)
      await app.page.getByRole('button', { name: 'Create repository' }).waitFor()
    },
  },
}
