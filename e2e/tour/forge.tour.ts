import { hasGh } from '../../host/testing/forge/startForge.ts'
import type { WindowKind } from '../harness/appWindow.ts'
import type { TourStops } from '../harness/walkStop.ts'
import { openPullRequest, openPullRequests, openPushedWorktree, showTab } from '../steps/pullRequests.ts'
import { forgeOf, installForge } from '../world/forge.ts'

const prepare = installForge
const WIDE: WindowKind[] = ['browser', 'desktop']
const SMALL: WindowKind[] = ['browser', 'phone']

const all: TourStops = {
  list: { prepare, reach: openPullRequests },
  'no-sign-in': {
    on: SMALL,
    prepare: async (place) => (await installForge(place)).signOut(),
    expectedErrors: [/422/],
    async reach({ page, press, windowKind }) {
      if (windowKind === 'phone') await press(page.getByRole('button', { name: 'More', exact: true }))
      await press(page.getByRole('button', { name: 'Pull requests', exact: true }))
      await page
        .getByText(/Run gh auth login/)
        .filter({ visible: true })
        .waitFor()
    },
  },
  summary: { prepare, reach: (app) => openPullRequest(app) },
  timeline: {
    on: SMALL,
    prepare,
    async reach(app) {
      await openPullRequest(app)
      await showTab(app, 'Timeline')
      await app.page.getByText(/opened the pull request/).waitFor()
    },
  },
  merge: {
    on: SMALL,
    prepare,
    async reach(app) {
      const { page, press } = app
      await openPullRequest(app)
      await press(page.getByRole('button', { name: 'Merge', exact: true }))
      if (app.windowKind !== 'phone') await press(page.getByRole('menuitem', { name: 'Squash and merge' }))
      await page.getByText('Merge anyway').waitFor()
    },
  },
  'behind-its-base': {
    on: SMALL,
    prepare: async (place) => {
      const { bakery } = await installForge(place)
      bakery.rules.needsNewestBase = true
      bakery.commit('main', 'Note the holidays', { 'docs/holidays.md': '# Holidays\n' })
    },
    async reach(app) {
      await openPullRequest(app, 'Load one font less')
      await app.page.getByText('This branch is behind main.').waitFor()
    },
  },
  create: {
    on: WIDE,
    prepare,
    async reach(app) {
      const { page, press } = app
      await openPushedWorktree(app)
      await press(page.getByRole('button', { name: 'Other ways to create it' }))
      await press(page.getByRole('menuitem', { name: 'Create pull request…' }))
      await page.getByRole('textbox', { name: 'Title' }).fill('Sell gift cards')
    },
  },
  'in-the-git-review': {
    prepare,
    async reach(app) {
      const { page, press, world } = app
      const { bakery } = forgeOf(world)
      await openPushedWorktree(app)
      bakery.run('gift-cards', 'Tests', { unit: 'success', browser: null })
      await press(page.getByRole('button', { name: 'Create pull request', exact: true }))
      await page.getByRole('button', { name: /1 of 2 checks passed/ }).waitFor()
    },
  },
}

export const stops = hasGh ? all : {}
