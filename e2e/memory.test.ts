/*
 * Checks that a memory entered in the settings reaches the agent of a new thread, and that saving
 * over a broken connection stores an entry exactly once. The first journey reads the memory back
 * from the conversation of an echoing script. The second restarts the host while a form is open,
 * loses the answer to the save and expects a single entry, first for a memory and then for an MCP
 * server.
 */
import { expect } from 'vitest'
import { script } from '../host/testing/driveThread.ts'
import { readConversation } from '../host/testing/readHistory.ts'
import { journey } from './harness/journey.ts'
import { switchOf } from './steps/extensions.ts'
import { loseAnswerTo } from './steps/connection.ts'
import { mcpServer, openMcpServers } from './steps/mcpServers.ts'
import { goToSetting, settingRow } from './steps/settings.ts'

journey(
  "passes the user's memories to the agent of a new thread",
  { on: ['browser', 'desktop', 'phone'] },
  async (app) => {
    const { page, press, world } = app
    await goToSetting(app, 'Use memory', 'memory.enabled')
    await press(switchOf(app, 'Use memory'))
    await press(settingRow(app, 'memory.entries').getByRole('button', { name: 'Open' }))
    const dialog = page.getByRole('dialog', { name: /^Memories/ })
    await press(dialog.getByRole('button', { name: 'Add', exact: true }))
    // The text is typed on the keyboard, so it would go elsewhere if the field didn't have the
    // focus yet.
    await page.getByRole('textbox', { name: 'What to remember' }).and(page.locator(':focus')).waitFor()
    await page.keyboard.type('Prices are in cents.')
    await page.keyboard.press('Control+Enter')
    await dialog.getByText('Prices are in cents.').waitFor()
    await dialog.getByText('1', { exact: true }).waitFor()

    const { id } = await world.addThread({ title: 'Prices', prompt: script({ echo: true }) })
    expect((await readConversation(world.client, id)).join('\n')).toContain('Prices are in cents.')
  },
)

journey(
  'adds a memory and an MCP server only once, even if the host restarts or its answer is lost',
  { on: ['browser'], expectedErrors: [/ERR_|WebSocket connection/] },
  async (app) => {
    const { page, press } = app
    // Serves both to open a form and to submit it. While the list and the form are both open,
    // `last()` picks the button of the form.
    const add = () => press(page.getByRole('dialog').getByRole('button', { name: 'Add', exact: true }).last())
    await goToSetting(app, 'Use memory', 'memory.enabled')
    await press(settingRow(app, 'memory.entries').getByRole('button', { name: 'Open' }))
    await add()
    await page.getByRole('textbox', { name: 'What to remember' }).fill('Prices are in cents.')
    await app.restartHost()
    // Has to be set up before the press, because it concerns the answer to the request that this
    // press sends.
    await loseAnswerTo(app, 'Prices are in cents.')
    await add()
    await page.getByRole('dialog').getByText('Prices are in cents.').waitFor()
    // Wait for the dialog to close, because the line above already finds the text in the dialog's own field.
    await page.getByRole('textbox', { name: 'What to remember' }).waitFor({ state: 'detached' })
    // Closing the form must return the focus to the list, so that the Escape below reaches that
    // dialog.
    await page
      .getByRole('dialog', { name: /^Memories/ })
      .locator(':focus')
      .waitFor()
    await page.getByRole('dialog').getByText('1', { exact: true }).waitFor()
    await page.keyboard.press('Escape')

    await openMcpServers(app)
    await press(page.getByRole('button', { name: 'Add server' }))
    await page.getByRole('textbox', { name: 'Name' }).fill('notes')
    await page.getByRole('textbox', { name: 'Command' }).fill('notes-server')
    await app.restartHost(() =>
      page
        .getByText(/Connecting…|This machine isn't available/)
        .first()
        .waitFor(),
    )
    // The list has loaded again and is still empty, so the server found at the end comes from the
    // save below.
    await page.getByText('No MCP servers yet').waitFor()
    await loseAnswerTo(app, 'notes-server')
    await add()
    await page.getByRole('dialog').waitFor({ state: 'detached' })
    await mcpServer(app, 'notes').waitFor()
  },
)
