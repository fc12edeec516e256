/*
 * Shows the review of a pull request served by a local forge: its changes, a review ready to send
 * and a guide. All stops depend on `hasGh`, and without it the tour gets an empty set, so nothing
 * here is attempted. Each `reach` opens the pull request first and then goes to a tab.
 */
import { hasGh } from '../../host/testing/forge/startForge.ts'
import type { TourStops } from '../harness/walkStop.ts'
import { openPullRequest, showTab } from '../steps/pullRequests.ts'
import { commentOnLine, installForgeWithGuide, shownFile } from '../steps/reviews.ts'
import { installForge } from '../world/forge.ts'

export const stops: TourStops = hasGh
  ? {
      changes: {
        prepare: installForge,
        async reach(app) {
          await openPullRequest(app)
          await showTab(app, 'Changes')
          await shownFile(app, 'src/pickUp.ts').getByText('What happens on a Sunday?').waitFor()
        },
      },
      sending: {
        on: ['browser'],
        prepare: installForge,
        async reach(app) {
          await openPullRequest(app)
          await showTab(app, 'Changes')
          for (let line = 1; line <= 10; line += 1)
            await commentOnLine(app, 'src/pickUp.ts', line, 'Could this be a constant?')
          // The button's name counts the waiting comments, so it is found only once all ten have
          // been added.
          await app.press(app.page.getByRole('button', { name: 'Review 10', exact: true }))
          await app.page.getByText('10 comments on lines').waitFor()
        },
      },
      guide: {
        ...installForgeWithGuide,
        on: ['browser'],
        async reach(app) {
          const { page, press } = app
          await openPullRequest(app)
          await press(page.getByRole('tab', { name: 'Review guide' }))
          await press(page.getByRole('button', { name: 'Write a guide' }))
          await press(page.getByRole('button', { name: 'Next' }))
          await page.getByText('Look closely').waitFor()
        },
      },
    }
  : {}
