/*
 * Opens the settings and a few of the pickers and editors within them. `goToSetting` finds a
 * setting by its title and key, and the stops then open what belongs to it.
 */
import type { TourStops } from '../harness/walkStop.ts'
import { goToSetting, settingRow } from '../steps/settings.ts'

export const stops: TourStops = {
  opened: {
    async reach({ page, windowKind }) {
      await page.keyboard.press('Control+,')
      // The phone starts on another page than the larger windows, so the heading to wait for
      // depends on the window.
      await page.getByRole('heading', { name: windowKind === 'phone' ? 'This device' : 'General' }).waitFor()
    },
  },
  'sidebar-shortcuts': {
    async reach(app) {
      await goToSetting(app, 'Sidebar shortcuts', 'general.sidebarShortcuts')
      // No name is given, so the row must hold a single button: a press on several matches would
      // fail.
      await app.press(settingRow(app, 'general.sidebarShortcuts').getByRole('button'))
      await app.page.getByRole('option', { name: 'Schedules' }).waitFor()
    },
  },
  'theme-editor': {
    async reach(app) {
      await goToSetting(app, 'Theme', 'appearance.theme')
      await app.press(app.page.getByRole('button', { name: /^Theme/ }))
      await app.press(app.page.getByRole('button', { name: 'New theme' }))
      await app.page.getByRole('dialog', { name: 'Custom theme' }).waitFor()
    },
  },
  shortcuts: {
    reach: (app) => goToSetting(app, 'Keyboard shortcuts', 'shortcuts.keybindings'),
  },
}
