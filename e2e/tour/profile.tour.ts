import type { Stops } from '../harness/walkStop.ts'
import { openProfile, showCosts, workedFor } from '../steps/profile.ts'

const YEARS = 3 * 365

export const stops: Stops = {
  'no-data': {
    prepare: workedFor(0),
    reach: openProfile,
  },
  'first-day': {
    prepare: workedFor(1),
    reach: openProfile,
  },
  years: {
    prepare: workedFor(YEARS),
    reach: openProfile,
  },
  'costs-no-data': {
    prepare: workedFor(0),
    async reach(app) {
      await openProfile(app)
      await app.press(app.page.getByRole('tab', { name: 'Costs' }))
      await app.page.getByText('Nothing was used up yet').waitFor()
    },
  },
  'costs-first-day': {
    prepare: workedFor(1),
    reach: showCosts,
  },
  'costs-of-years': {
    prepare: workedFor(YEARS),
    reach: showCosts,
  },
  'costs-of-a-model': {
    prepare: workedFor(60),
    async reach(app) {
      await showCosts(app)
      await app.press(app.page.getByRole('button', { name: 'opus' }))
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
    prepare: workedFor(YEARS),
    async reach(app) {
      await openProfile(app)
      await app.press(app.page.getByRole('button', { name: 'Share' }))
      await app.page.getByRole('heading', { name: 'Share your profile' }).waitFor()
    },
  },
}
