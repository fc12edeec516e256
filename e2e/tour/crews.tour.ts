import type { TourStops } from '../harness/walkStop.ts'
import type { App } from '../harness/withApp.ts'
import { BAKERS, pick, withBakers } from '../steps/crews.ts'
import { picker } from '../steps/picker.ts'

const settings = { crews: [BAKERS] }

async function openDraft(app: App): Promise<void> {
  await app.openDraft('bakery')
  await app.enterComposer()
}

export const stops: TourStops = {
  'model-menu': {
    settings,
    async reach(app) {
      await openDraft(app)
      await app.press(picker(app.page, 'Model'))
      await app.page.getByRole('option', { name: /^Bakers/ }).waitFor()
    },
  },
  roster: {
    settings,
    async reach(app) {
      const { page, press } = app
      await openDraft(app)
      await pick(app, 'Model', /^Bakers/)
      await press(picker(page, 'Crew'))
      await pick(app, 'Add a helper', /^Quick/)
      await page.getByRole('textbox', { name: 'Role name' }).waitFor()
    },
  },
  'at-work': {
    settings,
    seed: (world) =>
      world.addThread({
        title: 'Rye',
        config: withBakers,
        prompt: 'delegate @Builder slow 600',
        until: 'working',
      }),
    async reach({ page, press, openThread, windowKind }) {
      await openThread({ title: 'Rye' })
      await page.getByRole('button', { name: /^Open crew.*slow 600/s }).waitFor()
      if (windowKind === 'phone') return
      await press(page.locator('[data-compose-dock]').getByRole('button', { name: /agents/i }))
      await page.locator('[data-crew-role-runs=builder]').waitFor()
    },
  },
  'token-usage': {
    on: ['desktop'],
    settings,
    seed: (world) => world.addThread({ title: 'Rye', config: withBakers, prompt: 'delegate @Scout files' }),
    async reach({ page, press, openThread }) {
      await openThread({ title: 'Rye' })
      await press(page.locator('[data-compose-dock]').getByRole('button', { name: /context/i }))
      await page.getByText('Scout · Quick').waitFor()
    },
  },
}
