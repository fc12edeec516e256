/*
 * Shows the profile page and its costs for different amounts of past work. `workedFor` turns a
 * number of days into a `prepare` step, and the stops pair such a step with `openProfile` or
 * `showCosts`.
 */
import type { TourStops } from '../harness/walkStop.ts'
import { openProfile, showCosts, workedFor } from '../steps/profile.ts'

/**
 * These three are shared, so that a profile stop and its costs counterpart show the same past. The
 * longest is 3 * 365 = 1095 days.
 */
const nothingYet = workedFor(0)
const firstDay = workedFor(1)
const years = workedFor(3 * 365)

export const stops: TourStops = {
  'no-data': {
    prepare: nothingYet,
    reach: openProfile,
  },
  'first-day': {
    prepare: firstDay,
    reach: openProfile,
  },
  years: {
    prepare: years,
    reach: openProfile,
  },
  'costs-no-data': {
    prepare: nothingYet,
    // Opens the tab by itself and waits for the empty message, where the other costs stops use
    // `showCosts`.
    async reach(app) {
      await openProfile(app)
      await app.press(app.page.getByRole('tab', { name: 'Costs' }))
      await app.page.getByText('No usage yet').waitFor()
    },
  },
  'costs-first-day': {
    prepare: firstDay,
    reach: showCosts,
  },
  'costs-of-years': {
    prepare: years,
    reach: showCosts,
  },
  'costs-of-a-model': {
    prepare: workedFor(60),
    async reach(app) {
      await showCosts(app)
      await app.press(app.page.getByRole('button', { name: 'opus' }))
      // Searching inside the dialog proves that the model's details have opened, whatever the page
      // behind it says.
      await app.page.getByRole('dialog').getByText('Per million tokens').waitFor()
    },
  },
  'edit-identity': {
    async reach(app) {
      await openProfile(app)
      await app.press(app.page.getByRole('button', { name: 'Edit profile' }))
      await app.page.getByRole('textbox', { name: 'Handle' }).waitFor()
    },
  },
  share: {
    on: ['desktop'],
    prepare: years,
    async reach(app) {
      await openProfile(app)
      await app.press(app.page.getByRole('button', { name: 'Share' }))
      await app.page.getByRole('heading', { name: 'Share your profile' }).waitFor()
    },
  },
}
