import type { TourStops } from '../harness/walkStop.ts'
import { installClaudeAlone, installSeveralAgents } from '../world/standInAgent.ts'

export const stops: TourStops = {
  welcome: {
    on: ['desktop'],
    fresh: true,
    reach: ({ page }) => page.getByRole('dialog', { name: 'Welcome' }).waitFor(),
  },
  'agents-found': {
    on: ['desktop'],
    fresh: true,
    prepare(place) {
      installSeveralAgents(place)
      installClaudeAlone(place)
    },
    async reach({ page, press }) {
      await press(page.getByRole('button', { name: 'Start' }))
      await page.getByRole('heading', { name: 'Your agents' }).waitFor()
    },
  },
  'first-project': {
    on: ['browser', 'phone'],
    fresh: true,
    reach: ({ page }) => page.getByRole('button', { name: 'Add a project' }).waitFor(),
  },
  pairing: {
    on: ['browser', 'phone'],
    unpaired: true,
    reach: ({ page }) => page.getByText('with the computer that runs your agents').waitFor(),
  },
  'pairing-by-hand': {
    on: ['phone'],
    unpaired: true,
    async reach({ page, press }) {
      await press(page.getByRole('button', { name: 'Enter manually' }))
      await page.getByLabel('Credential').waitFor()
    },
  },
  'scanner-without-camera': {
    on: ['phone'],
    unpaired: true,
    async reach({ page, press }) {
      await press(page.getByRole('button', { name: 'Scan pairing code' }))
      await page.getByText('No camera found').waitFor()
    },
  },
}
