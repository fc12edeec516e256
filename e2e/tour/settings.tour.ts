import type { Stops } from '../harness/walkStop.ts'
import { goToSetting, settingRow } from '../steps/settings.ts'

export const stops: Stops = {
  opened: {
    async reach({ page, setting }) {
      await page.keyboard.press('Control+,')
      await page.getByRole('heading', { name: setting === 'phone' ? 'This device' : 'General' }).waitFor()
    },
  },
  'sidebar-shortcuts': {
    async reach(app) {
      await goToSetting(app, 'Sidebar shortcuts', 'general.sidebarShortcuts')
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
