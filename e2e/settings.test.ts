/*
 * Tests the settings in the user interface together with the places that store them: the host's
 * API, its database and the shortcuts file. The journeys compare the command palette with the
 * settings pages, take a theme through export and import, make writes fail on purpose, and let a
 * second client change settings while an editor is open. Several of them alter a file or post to
 * the host between two user actions, so the order of the steps decides what is being tested.
 * Results are mostly polled, because changes reach the page or the disk with a delay.
 */
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { DatabaseSync } from '@photostructure/sqlite'
import { expect } from 'vitest'
import type { SharedSettings } from '../renderer/contracts/settings/sharedSettings.ts'
import { journey } from './harness/journey.ts'
import { installAs, openAddProfile } from './steps/agentPanels.ts'
import { BAKERS } from './steps/crews.ts'
import { openCrews } from './steps/extensions.ts'
import { addMcpServer, mcpServer, openMcpServers } from './steps/mcpServers.ts'
import { chooseSetting, goToSetting, listSettings, settingRow } from './steps/settings.ts'
import type { Place } from './world/place.ts'

journey(
  'the settings show every setting that the command palette lists',
  { on: ['desktop', 'browser', 'phone'] },
  async (app) => {
    const { page, press } = app
    const palette = page.getByRole('dialog', { name: 'Search' })
    let options = await listSettings(app)
    // An option shows its title, then its section and description.
    const entries = await options.evaluateAll((all) =>
      all.map((option) =>
        [...option.querySelectorAll(':scope > span:last-child > span')].map(
          (part) => part.textContent.split(' · ')[0] ?? '',
        ),
      ),
    )
    // Without this check, an empty palette would let the loop below run zero times and the test
    // pass.
    expect(entries.length).toBeGreaterThan(25)
    // The set leaves one round for each section, however many settings it has. A round opens the
    // section once and checks all its titles there.
    for (const section of new Set(entries.map(([, name]) => name))) {
      // Choosing an option hides the palette, so from the second round on it has to be opened
      // again.
      if (!(await palette.isVisible())) options = await listSettings(app)
      const titles = entries.filter(([, name]) => name === section).map(([title = '']) => title)
      const highlight = '.quorvane-setting-highlight'
      // A highlight left from the previous round would satisfy the wait below before the new
      // setting is shown.
      await page.locator(highlight).waitFor({ state: 'detached' })
      await Promise.all([
        // The highlight disappears within two seconds, so wait for it within the page, without delays.
        page.waitForFunction((selector) => document.querySelector(selector), highlight),
        press(options.nth(entries.findLastIndex(([, name]) => name === section))),
      ])
      await palette.waitFor({ state: 'hidden' })
      // Returns the titles that no row on the page contains, so an empty array means that the
      // section is complete. A failed poll then names the missing settings.
      const missing = async () => {
        const rows = await page.locator('[data-settings-anchor]').allTextContents()
        return titles.filter((title) => !rows.some((row) => row.includes(title)))
      }
      // Skip the shortcuts: they share a single entry in the palette, which isn't the title of a setting.
      if (section !== 'Shortcuts') await expect.poll(missing, { message: section }).toEqual([])
    }
  },
)

journey(
  'creates, exports and imports a theme, and keeps it after a reload',
  { on: ['browser', 'desktop', 'phone'] },
  async (app) => {
    const { page, press } = app
    const button = (name: string | RegExp) => page.getByRole('button', { name, exact: true })
    // Reads the inline style of the root element, which gives an empty string until a theme has
    // set `--accent` there.
    const accent = () => page.evaluate(() => document.documentElement.style.getPropertyValue('--accent'))
    const importFile = (text: string) =>
      page
        .locator('input[type=file][accept*=json]')
        .setInputFiles({ name: 'theme.json', mimeType: 'application/json', buffer: Buffer.from(text) })
    await goToSetting(app, 'Theme', 'appearance.theme')
    await chooseSetting(app, 'appearance.mode', 'Light')
    await press(button(/^Theme/))
    await press(button('Nord'))
    await expect.poll(accent).not.toBe('')

    await press(button('New theme'))
    // A hex colour needs at least three digits, so `#c0` is unfinished and can't be saved. The
    // draft must still survive the reload with exactly this text. Adding one digit makes `#c02`,
    // which is valid.
    await page.getByRole('textbox', { name: 'Accent', exact: true }).fill('#c0')
    expect(await button('Save').isDisabled()).toBe(true)
    await app.reload()
    // Phones show the same page again after a reload. Elsewhere, the user has to return to it.
    if (app.windowKind !== 'phone') await goToSetting(app, 'Theme', 'appearance.theme')
    await expect
      .poll(() => page.getByRole('textbox', { name: 'Accent', exact: true }).inputValue())
      .toBe('#c0')
    await page.getByRole('textbox', { name: 'Accent', exact: true }).fill('#c02')
    // Start waiting for the download before the press, because the event could otherwise fire
    // unnoticed.
    const [download] = await Promise.all([page.waitForEvent('download'), press(button('Export'))])
    const exported = readFileSync(await download.path(), 'utf8')
    // Leave the editor without saving, so that the theme saved below comes from the imported file.
    await press(button('Cancel'))

    // Without its last nine characters, the exported JSON has no proper end and must be refused.
    // The complete text must still be accepted straight afterwards.
    await importFile(exported.slice(0, -9))
    await page.getByText("This file isn't a valid theme.").waitFor()
    await importFile(exported)
    await press(button('Save'))
    await press(button('My theme'))
    await expect.poll(accent).toBe('#c02')
    await app.reload()
    await expect.poll(accent).toBe('#c02')
  },
)

const shortcutsFile = ({ dataDir }: Place) => join(dataDir, 'keybindings.json')

/**
 * Prepares two separate failures. The shortcuts file holds JSON that breaks off inside an array,
 * so it can't be parsed. The trigger aborts an update of `host` whose new value contains
 * `"scrollSpeed":9`, while other values can still be saved. It is stored in the database itself,
 * so it outlasts this connection. The table must already exist, or creating the trigger fails.
 */
function damageShortcutsAndRefuseOneSpeed(place: Place) {
  writeFileSync(shortcutsFile(place), '{ "keybindings": [')
  const store = new DatabaseSync(join(place.dataDir, 'quorvane.sqlite'))
  store.exec(
    `CREATE TRIGGER refuse BEFORE UPDATE ON host WHEN NEW.value LIKE '%"scrollSpeed":9%' BEGIN SELECT RAISE(ABORT, 'Disk full'); END`,
  )
  store.close()
}

journey(
  "changes a shortcut, and keeps all settings if their file can't be read or written",
  { on: ['desktop'], prepare: damageShortcutsAndRefuseOneSpeed, expectedErrors: [/Disk full/] },
  async (app) => {
    const { page, press, world } = app
    const settings = page.getByRole('navigation', { name: 'Settings' })
    await page.keyboard.press('Control+,')
    await settings.getByRole('searchbox').fill('wheel')
    await page.keyboard.press('ArrowDown')
    // The next keys go to whichever element has the focus, so wait until the arrow key has moved
    // it to the result.
    await settings
      .getByRole('button', { name: /Scroll speed/ })
      .and(page.locator(':focus'))
      .waitFor()
    await page.keyboard.press('ArrowUp')
    await page.keyboard.press('Enter')
    await chooseSetting(app, 'terminal.scrollSpeed', '9×')
    await page.getByText("The setting wasn't saved.").waitFor()
    const speed = settingRow(app, 'terminal.scrollSpeed').getByRole('button')
    // The database refused the 9, so the button must not go on showing the chosen speed.
    await expect.poll(() => speed.textContent()).toBe('2×')

    await goToSetting(app, 'Keyboard shortcuts', 'shortcuts.keybindings')
    const row = page.getByRole('listitem').filter({ hasText: 'Open settings' })
    async function record(chord: string) {
      await press(row.getByRole('button', { name: 'Ctrl+,', exact: true }))
      // The recorder only gets keys after the desktop program has suspended its global shortcuts.
      await row.getByText('Press the keys…').waitFor()
      await page.keyboard.press(chord)
    }
    // This chord is taken, which gives a warning but doesn't stop Enter from trying to save. The
    // save then fails because the file can't be parsed, and the damaged text must stay as it is,
    // since the user may still want to repair it.
    await record('Control+K')
    await row.getByText('Already used by “Open command palette”').waitFor()
    await page.keyboard.press('Enter')
    await page.getByText("The shortcuts couldn't be saved.").waitFor()
    expect(readFileSync(shortcutsFile(world), 'utf8')).toBe('{ "keybindings": [')

    // The user repairs the file. The next change must keep its contents.
    writeFileSync(shortcutsFile(world), JSON.stringify({ keybindings: [{ command: 'mine', key: 'F9' }] }))
    await record('Alt+S')
    await press(row.getByRole('button', { name: 'Save shortcut' }))
    // `[^]*` also matches line breaks. The pattern needs the user's own entry first and the new
    // shortcut somewhere after it.
    await expect.poll(() => readFileSync(shortcutsFile(world), 'utf8')).toMatch(/"mine"[^]*"alt\+s"/)
    // The repaired file had no shortcut for this row, so the row's button disappeared and the search field
    // got the focus. Focus the new button, because Escape in the search field would not close the settings.
    await row.getByRole('button', { name: 'Alt+S', exact: true }).focus()
    await page.keyboard.press('Escape')
    await settings.waitFor({ state: 'hidden' })
    // The new chord has to open the settings at once, without a restart.
    await page.keyboard.press('Alt+S')
    await press(settings.getByRole('button', { name: 'Shortcuts' }))
    // Changes the file behind the program's back. Resetting the shortcut must start from the
    // file's present contents: writing back an older copy would bring `mine` back and lose
    // `later`.
    const written = readFileSync(shortcutsFile(world), 'utf8')
    writeFileSync(shortcutsFile(world), written.replace('"mine"', '"later"'))
    await press(row.getByRole('button', { name: 'Reset to default' }))
    await row.getByRole('button', { name: 'Ctrl+,', exact: true }).waitFor()
    await expect.poll(() => readFileSync(shortcutsFile(world), 'utf8')).toMatch(/"later"[^]*"ctrl\+,"/i)
  },
)

journey(
  "shows settings changed by another client at once, and saves only the user's own changes",
  { on: ['browser'], prepare: (place) => installAs(place, 'claude-agent-acp') },
  async (app) => {
    const { page, press, world } = app
    const button = (name: string) => page.getByRole('button', { name, exact: true })
    const name = page.getByRole('textbox', { name: 'Name', exact: true })
    // Posts the complete list of crews, with `change` laid over the fixed crew. An empty change
    // therefore adds the crew as it is.
    const changeCrew = (change: Partial<typeof BAKERS>) =>
      world.client.post('/api/settings', { crews: [{ ...BAKERS, ...change }] })
    await openCrews(app)
    await changeCrew({})
    await press(button('Edit Bakers'))
    await name.fill('Night bakers')
    // The editor was opened before this change and still knows the old policy. If saving sent the
    // whole crew, it would undo `crew-first`. The stored crew must end up with the name from the
    // window and the policy from the other client.
    await changeCrew({ policy: 'crew-first' })
    await press(button('Save'))
    await page.getByText('Night bakers').waitFor()
    const crews = async () =>
      (await world.client.get<{ settings: SharedSettings }>('/api/settings')).settings.crews
    await expect.poll(crews).toMatchObject([{ name: 'Night bakers', policy: 'crew-first' }])

    await openMcpServers(app)
    // The server is added outside the window, so its row has to appear without a reload.
    await addMcpServer(world, { name: 'notes', transport: { type: 'stdio', command: 'notes', args: [] } })
    await mcpServer(app, 'notes').waitFor()

    const dialog = await openAddProfile(app, 'Claude', 'Work')
    await press(button('Create profile'))
    await dialog.waitFor({ state: 'detached' })
    // `name` is looked up afresh on each use. Here it finds the field of the new profile, no
    // longer that of the crew.
    await expect.poll(() => name.inputValue()).toBe('Work')
    // The command addresses the profile by its id, `work`, and changes only the displayed name.
    // The open field must follow.
    const renaming = { kind: 'update', instanceId: 'work', displayName: 'Office' }
    await world.client.post('/api/settings/agent-profiles/command', renaming)
    await expect.poll(() => name.inputValue()).toBe('Office')

    await page.getByRole('searchbox', { name: 'Search settings' }).fill('registry')
    await press(button('Agent registry'))
    await page.getByRole('heading', { name: 'Agent registry' }).waitFor()
  },
)
