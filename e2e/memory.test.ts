import { expect } from 'vitest'
import { script } from '../host/testing/driveThread.ts'
import { readConversation } from '../host/testing/readHistory.ts'
import { journey } from './harness/journey.ts'
import { switchOf } from './steps/extensions.ts'
import { goToSetting, settingRow } from './steps/settings.ts'

journey(
  'tells the agent of a new thread what the user has noted',
  { on: ['browser', 'desktop', 'phone'] },
  async (app) => {
    const { page, press, world } = app
    await goToSetting(app, 'Use memory', 'memory.enabled')
    await press(switchOf(app, 'Use memory'))
    await press(settingRow(app, 'memory.entries').getByRole('button', { name: 'Open' }))
    const dialog = page.getByRole('dialog', { name: /^Memories/ })
    await press(dialog.getByRole('button', { name: 'Add', exact: true }))
    await page.getByRole('textbox', { name: 'What to remember' }).fill('Prices are in cents.')
    await page.keyboard.press('Control+Enter')
    await dialog.getByText('Prices are in cents.').waitFor()
    await dialog.getByText('1', { exact: true }).waitFor()

    const { id } = await world.addThread({ title: 'Prices', prompt: script({ echo: true }) })
    expect((await readConversation(world.client, id)).join('\n')).toContain('Prices are in cents.')
  },
)
