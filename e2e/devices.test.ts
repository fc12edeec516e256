import { readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect } from 'vitest'
import { journey } from './harness/journey.ts'
import type { App } from './harness/withApp.ts'
import { openDevices, takeDevice } from './steps/devices.ts'
import { pressUntil } from './steps/hoverUntil.ts'
import { addStandInDevices } from './world/addStandInDevices.ts'
import { installStandInAdb } from './world/installStandInAdb.ts'
import { scripted } from './world/world.ts'

/**
 * Returns the messages that the devices have received, except for requests for a new picture: how many of
 * those a window sends depends on how busy it is.
 */
const logOf = ({ world }: App): unknown[] =>
  readFileSync(join(world.folder, 'devices', 'devices.log'), 'utf8')
    .trim()
    .split('\n')
    .map((line) => JSON.parse(line) as { type?: string })
    .filter(({ type }) => type !== 'reset-video')

journey(
  'shows a device live and controls it, both in the panel and in a separate window',
  { on: ['browser', 'desktop'], prepare: addStandInDevices },
  async (app) => {
    const { page, press } = app
    await openDevices(app)
    await takeDevice(app, 'Pixel 8')

    // The picture must keep changing, because the device shows a growing bar.
    const screen = page.getByRole('application')
    const before = await screen.screenshot()
    // Take new pictures until one differs from the first. A frozen picture would stay equal and
    // fail the poll.
    await expect.poll(async () => before.equals(await screen.screenshot())).toBe(false)

    await screen.click({ position: { x: 30, y: 30 } })
    await page.keyboard.press('a')
    await press(page.getByRole('button', { name: 'Recent apps' }))
    const text = page.getByRole('textbox', { name: 'Text to type on the device' })
    // A shell would end the command at the semicolon. The text must reach the device as one piece.
    await text.fill('a; reboot')
    await text.press('Enter')
    // The list is exact, so a missing, repeated or misplaced message fails. A click gives two
    // touches: one with a point, then one without points for the release. The coordinates depend
    // on the size of the picture, so any number will do.
    await expect
      .poll(() => logOf(app))
      .toEqual([
        { device: 'pixel', type: 'touch', points: [{ x: expect.any(Number), y: expect.any(Number) }] },
        { device: 'pixel', type: 'touch', points: [] },
        { device: 'pixel', type: 'key', phase: 'down', key: 'a', code: 'KeyA' },
        { device: 'pixel', type: 'key', phase: 'up', key: 'a', code: 'KeyA' },
        { device: 'pixel', type: 'button', name: 'recents' },
        { device: 'pixel', kind: 'text', text: 'a; reboot' },
      ])

    // Start listening before the press, or the popup could open unnoticed.
    const opened = page.waitForEvent('popup')
    await press(page.getByRole('button', { name: 'More actions' }).last())
    await press(page.getByRole('menuitem', { name: 'Open in its own window' }))
    const window = await opened
    await window.locator('[data-status=live]').waitFor()
    // The device's menus must also open in its own window.
    const chooseTools = async () => {
      const tools = window.getByRole('menuitem', { name: 'Device tools' })
      await pressUntil(app, window.getByRole('button', { name: 'More actions' }), tools)
      // The short time limit makes a closed menu fail early, so that the retry below gets its
      // turn.
      await tools.click({ timeout: 5000 })
    }
    // Retry once: on a busy machine, the new window may still be getting the focus, which closes open menus.
    await chooseTools().catch(chooseTools)
    await window.getByRole('dialog', { name: 'Device tools' }).waitFor()
    await window.keyboard.press('Escape')
    await window.getByRole('dialog').waitFor({ state: 'detached' })
    // Listen for the closing before clicking, because the click itself closes the window.
    await Promise.all([
      window.waitForEvent('close'),
      // Ignore the error if the window closes before the click is confirmed.
      window
        .getByRole('button', { name: 'Back to the panel' })
        .click()
        .catch(() => undefined),
    ])
    // The panel must take the live view back after the separate window has closed.
    await page.locator('[data-status=live]').waitFor()
  },
)

journey(
  'offers screenshots and a retry when the live view of a device fails',
  { on: ['browser'], prepare: addStandInDevices },
  async (app) => {
    const { page, press, world } = app
    const fault = join(world.folder, 'devices', 'fault')
    // Write the fault before opening the device, so that the very first live view fails.
    writeFileSync(fault, 'foreign')
    await openDevices(app)
    await press(page.getByRole('button', { name: 'Actions for Pixel 8' }))
    await press(page.getByRole('menuitem', { name: 'View and control' }))
    await page.getByRole('alert').getByText("The live view isn't available").waitFor()
    await press(page.getByRole('alert').getByRole('button', { name: 'Switch to still images' }))
    await page.getByRole('button', { name: 'Device screen' }).locator('img').waitFor()
    // Remove the fault before switching back, or the live view would fail again.
    rmSync(fault)
    await press(page.getByRole('button', { name: 'Switch back to the live view' }))
    await page.locator('[data-status=live]').waitFor()
  },
)

journey(
  'starts a device that is switched off, and opens it once it runs',
  { on: ['browser'], prepare: addStandInDevices },
  async (app) => {
    await openDevices(app)
    await takeDevice(app, 'Pixel Tablet')
    // Exactly one message: the device is started once, and opening it sends no touch or key.
    expect(logOf(app)).toEqual([{ device: 'tablet', kind: 'start' }])
  },
)

journey(
  'shows the device that an agent uses, and lets the user disconnect it',
  { on: ['desktop', 'browser'], prepare: installStandInAdb },
  async (app) => {
    const { page, press } = app
    // Builds a call to one tool that runs named steps. For example, `run('device_tap', { x: 0.5,
    // y: 0.5 })` passes `{ step: 'device_tap', input: { x: 0.5, y: 0.5 } }` as its input.
    const run = (step: string, input: object) => ({
      mcp: 'quorvane',
      tool: 'quorvane_run',
      input: { step, input },
    })
    const tap = run('device_tap', { x: 0.5, y: 0.5 })
    // Simulate a slow connection, on which the host's answer arrives after the turn has ended.
    await page.route('**/devices/adopt', async (route) => {
      // Fetch the answer first and hold back only its delivery, so the host has already handled
      // the request while the page still waits.
      const answer = await route.fetch()
      const { session } = (await answer.json()) as { session?: object }
      // The stop button disappears when the turn ends. Answers without a session are passed on at
      // once.
      if (session) await page.getByRole('button', { name: 'Stop' }).waitFor({ state: 'detached' })
      await route.fulfill({ response: answer })
    })
    await app.openDraft('bakery')
    const open = run('device_open', { device: 'Pixel 8' })
    await app.send(scripted('Try it on the phone', open, tap, { wait: 2500 }))
    // The button can appear only after the delayed answer, so this also proves that an answer
    // after the turn's end still counts.
    await page.getByRole('button', { name: 'Disconnect the device' }).waitFor()
    // A reloaded window has forgotten the device, but the agent can still use it.
    await app.reload()
    // The pause before the tap gives the reloaded window time to show the running turn. The tap
    // then makes the device appear again.
    await app.send(scripted('Again', { wait: 5000 }, tap, { wait: 2500 }))
    await press(page.getByRole('button', { name: 'Disconnect the device' }))
    // The taps must have reached adb, not just the panel.
    expect(readFileSync(join(app.world.folder, 'adb.log'), 'utf8')).toContain('input tap')
    // The same tap worked before. After the user has disconnected the device, the agent must be
    // refused.
    await app.send(scripted('Go on', tap))
    await page.getByText('No such device is open to you.').first().waitFor()
  },
)
