/*
 * Defines tour stops for the controls in the composer that choose a model and its effort. They all
 * open the same thread through `openControl`, then wait for content inside the opened control.
 */
import type { TourStops } from '../harness/walkStop.ts'
import type { App } from '../harness/withApp.ts'
import { picker } from '../steps/picker.ts'

async function openControl(
  { page, press, openThread, enterComposer, world }: App,
  name: string,
): Promise<void> {
  await openThread(world.threads.starred)
  await enterComposer()
  await press(picker(page, name))
}

export const stops: TourStops = {
  'model-menu': {
    async reach(app) {
      await openControl(app, 'Model')
      await app.page.getByRole('option').first().waitFor()
    },
  },
  'model-search': {
    async reach(app) {
      await openControl(app, 'Model')
      await app.page.getByRole('combobox', { name: 'Search models' }).fill('q')
      // Waits for a match, so the screen shows the filtered list.
      await app.page.getByRole('option', { name: /^Quick/ }).waitFor()
    },
  },
  effort: {
    async reach(app) {
      await openControl(app, 'Effort')
      await app.page.getByRole('dialog').getByText('High').waitFor()
    },
  },
}
