/*
 * Defines tour stops for setting up agents. Each one installs a command-line agent in `prepare`,
 * then `reach` clicks through the settings and ends by waiting for an element that shows the
 * screen is complete.
 */
import type { TourStops } from '../harness/walkStop.ts'
import { installAs, openAddProfile } from '../steps/agentPanels.ts'
import { openAgentPage } from '../steps/agentSettings.ts'

export const stops: TourStops = {
  'add-profile': {
    prepare: (place) => installAs(place, 'codex-acp'),
    async reach(app) {
      const dialog = await openAddProfile(app, 'Codex', 'Near')
      await app.press(dialog.getByRole('radio', { name: 'Ollama' }))
      await dialog.getByLabel('Context length').waitFor()
    },
  },
  'claude-profile': {
    prepare: (place) => installAs(place, 'claude-agent-acp'),
    async reach(app) {
      const { page, press } = app
      // The profile has to be created first, as the presets and models are edited on it
      // afterwards.
      await press(
        (await openAddProfile(app, 'Claude', 'Work')).getByRole('button', { name: 'Create profile' }),
      )
      await press(page.getByRole('button', { name: 'Presets' }))
      await press(page.getByRole('menuitem', { name: 'DeepSeek' }))
      await press(page.getByRole('button', { name: 'Add model' }))
      // Counting starts at 0, so this waits for the third field.
      await page.getByLabel('Model ID').nth(2).waitFor()
    },
  },
  cursor: {
    prepare: (place) => installAs(place, 'cursor-agent'),
    async reach(app) {
      await openAgentPage(app, 'Cursor')
      await app.page.getByRole('radiogroup', { name: 'Runs in' }).waitFor()
    },
  },
}
