/*
 * Covers a project's own settings and some general settings about agents. The first two stops go
 * through `openProjectSettings` and a section, and the last two jump to a row by its key with
 * `goToSetting`. The import stop finds its way by pressing buttons, and relies on the past that
 * `giveAgentAPast` has left.
 */
import type { TourStops } from '../harness/walkStop.ts'
import { giveAgentAPast, goToProjectSection, openProjectSettings } from '../steps/projectSettings.ts'
import { goToSetting, settingRow } from '../steps/settings.ts'
import { installSeveralAgents } from '../world/standInAgent.ts'

export const stops: TourStops = {
  icon: {
    async reach(app) {
      await openProjectSettings(app, 'bakery')
      await goToProjectSection(app, 'General')
      await app.press(app.page.getByRole('button', { name: /^Project icon/ }))
      await app.press(app.page.getByRole('button', { name: 'Icon Braces' }))
      // The colours are waited for after an icon is chosen, so the stop shows the picker with both
      // choices.
      await app.page.getByRole('button', { name: 'Colour: Teal' }).waitFor()
    },
  },
  actions: {
    async reach(app) {
      const { page, press } = app
      await openProjectSettings(app, 'bakery')
      await goToProjectSection(app, 'Actions')
      await page.getByRole('textbox', { name: 'Name of the new action' }).fill('Test')
      await page.getByRole('textbox', { name: 'Command of the new action' }).fill('npm test')
      await press(page.getByRole('button', { name: 'Add action' }))
      // The group is named after the action, so it appears only once the new action has joined the
      // list.
      await page.getByRole('group', { name: 'Test' }).waitFor()
    },
  },
  import: {
    on: ['browser'],
    prepare: giveAgentAPast,
    async reach({ page, press }) {
      await press(page.getByRole('button', { name: 'Settings', exact: true }))
      await press(page.getByRole('button', { name: 'Import', exact: true }))
      // Pressing the session selects it. The button below counts the selection in its name, so
      // "Import 1 session" appears only with exactly one selected.
      await press(page.getByText('The cold oven'))
      await page.getByRole('button', { name: 'Import 1 session' }).waitFor()
    },
  },
  'visible-models': {
    prepare: installSeveralAgents,
    // Asks for the agents' statuses anew, so that the agents from `prepare` can be offered in the
    // dialog.
    seed: (world) => world.client.call('refreshAgentStatuses', { wslDistros: [] }),
    async reach(app) {
      const { page, press } = app
      await goToSetting(app, 'Visible models', 'agentsGeneral.visibleModels')
      await press(page.getByRole('button', { name: /^Visible models: / }))
      await press(page.getByRole('dialog').getByRole('button', { name: /^OpenCode/ }))
      // The pattern also fits names such as "Open model 20", hence `first()`. The press takes the
      // model out of the selection.
      await press(page.getByRole('option', { name: /^Open model 2/ }).first())
      // The option was there before the press, so the wait asks for `selected: false` to see the
      // change itself.
      await page
        .getByRole('option', { name: /^Open model 2/, selected: false })
        .first()
        .waitFor()
    },
  },
  'ai-helpers': {
    async reach(app) {
      await goToSetting(app, 'Conflict resolver', 'ai.conflictResolver')
      await app.press(settingRow(app, 'ai.conflictResolver').getByRole('tab', { name: 'Custom' }))
      // The tab exists before it is pressed, and only its being selected shows that the press took
      // effect.
      await app.page.getByRole('tab', { name: 'Custom', selected: true }).waitFor()
    },
  },
}
