/*
 * Drives the schedule screens through the real user interface and compares the outcome with what
 * `readSchedules` returns for the test world. The first journey follows one schedule from an
 * invalid form to the thread that its run produced. The second loses the host's answer and then
 * the host itself, so that the editor has to repeat a command that already took effect. The third
 * hands the task to an agent while the composer still holds a draft. Each step waits for a visible
 * state that the next step relies on, so their order matters.
 */
import type { Locator } from 'playwright-core'
import { expect } from 'vitest'
import { journey } from './harness/journey.ts'
import { hoverAndClick } from './steps/hoverUntil.ts'
import { addSchedule, choose, openNewSchedule, openSchedules, readSchedules } from './steps/schedules.ts'
import { scripted } from './world/world.ts'

journey(
  'makes a schedule, runs it and reads its result',
  { on: ['desktop', 'phone', 'browser'] },
  async (app) => {
    const { page, press, world } = app
    const button = (name: string) => page.getByRole('button', { name, exact: true })
    await openSchedules(app)
    const editor = await openNewSchedule(app)
    const nextRun = editor.getByRole('status', { name: 'Next run' })
    await editor.getByRole('textbox', { name: 'Name' }).fill('Oven')
    await editor
      .getByRole('textbox', { name: 'Prompt' })
      .fill(scripted('Check', { say: 'The oven is warm.' }))
    await choose(app, 'Project', /^bakery/)
    await choose(app, 'Repeat', 'Cron')
    // Each field is in range, but the date is 30 February, which never comes. The form must
    // therefore refuse an expression that has no next run, and not just one that can't be parsed.
    // The later `30 4 29 2 *` means 04:30 on 29 February, which is rare but does come.
    await editor.getByRole('textbox', { name: 'Cron expression' }).fill('0 0 30 2 *')
    await nextRun.getByText("This expression isn't valid").waitFor()
    expect(await button('Create').isDisabled()).toBe(true)
    // Opening the section at the end of the form must scroll its fields into view.
    await press(button('Limits and retries'))
    const top = async (control: Locator) => (await control.boundingBox())!.y
    expect(await top(editor.getByRole('spinbutton', { name: 'Iterations' }))).toBeLessThan(
      await top(button('Create')),
    )
    await editor.getByRole('textbox', { name: 'Cron expression' }).fill('30 4 29 2 *')
    // The error message contains no digit, so a digit shows that the preview has changed to a
    // date. Reading the text sooner could capture the old error.
    await nextRun.getByText(/\d/).waitFor()
    const previewed = await nextRun.innerText()
    await press(button('Create'))
    await page.getByText(`Next: ${previewed}`).waitFor()

    await hoverAndClick(page.getByRole('listitem', { name: 'Oven' }), button('Run now'))
    await press(page.getByRole('tab', { name: /^Results/ }))
    await press(page.getByRole('button', { name: /The oven is warm/ }))
    await page.getByText('No unread results.').waitFor()
    await press(button('Open thread'))
    await page.getByRole('tab', { name: /^Results/ }).waitFor({ state: 'detached' })
    await page.getByText('The oven is warm.', { exact: true }).waitFor()
    // `toMatchObject` also compares the length of an array, so a second schedule would fail here.
    await expect.poll(() => readSchedules(world)).toMatchObject([{ name: 'Oven', lastStatus: 'succeeded' }])
  },
)

journey(
  'creates a schedule only once if an answer is lost, and pauses another without changing it',
  { on: ['browser'], expectedErrors: [/ERR_|WebSocket connection/] },
  async (app) => {
    const { page, press, world } = app
    const config = { model: 'quick', approvalPolicy: 'bypass' }
    await addSchedule(world, { name: 'Trusted', config })
    await openSchedules(app)
    const editor = await openNewSchedule(app)
    await editor.getByRole('textbox', { name: 'Name' }).fill('First name')
    await editor.getByRole('textbox', { name: 'Prompt' }).fill('Check')
    // `route.fetch()` delivers the command to the host, and `abort()` then withholds the answer.
    // The schedule gets saved while the page sees a failed request.
    await page.route('**/api/schedules/command', (route) => route.fetch().then(() => route.abort()))
    // The window checks with these requests whether its command has succeeded. Block them, too, so that it
    // doesn't find out that the host has saved the schedule.
    await page.route('**/api/operations/**', (route) => route.abort())
    await press(editor.getByRole('button', { name: 'Create' }))
    // The two are `Trusted` and the new schedule. Killing the host before it has saved the second
    // one would test a lost command instead of a lost answer.
    await expect.poll(async () => (await readSchedules(world)).length).toBe(2)
    await app.restartHost(undefined, 'SIGKILL')
    // The second attempt has to reach the restarted host, so remove both routes first.
    await page.unrouteAll()
    await editor.getByRole('alert').waitFor()
    await editor.getByRole('textbox', { name: 'Name' }).fill('Second name')
    await press(editor.getByRole('button', { name: 'Create' }))
    await editor.waitFor({ state: 'detached' })

    const row = page.getByRole('listitem', { name: 'Trusted' })
    await press(row.getByRole('button', { name: 'Pause' }))
    await row.getByText('Paused').waitFor()
    // Exactly two entries may remain: the repeated command must have renamed the saved schedule
    // instead of adding a third. Pausing must leave `config` as it was added.
    await expect
      .poll(() => readSchedules(world))
      .toMatchObject([{ enabled: false, config }, { name: 'Second name' }])
  },
)

journey(
  'keeps a half-written draft when the user asks an agent to create a schedule',
  { on: ['browser'] },
  async (app) => {
    const { page, press, openDraft, enterComposer } = app
    await openDraft('bakery')
    await (await enterComposer()).fill('Half a thought')
    await openSchedules(app)
    await press(page.getByRole('button', { name: 'Ways to create a schedule' }))
    await press(page.getByRole('menuitem', { name: 'Create with an agent' }))
    const composer = await enterComposer()
    // The agent's prompt arrives some time after the click, so poll for it before checking that
    // the draft isn't mixed into it.
    await expect.poll(() => composer.innerText()).toMatch(/^Help me set up a schedule/)
    expect(await composer.innerText()).not.toContain('Half a thought')
    await press(page.getByRole('button', { name: 'Restore', exact: true }))
    await expect.poll(() => composer.innerText()).toContain('Half a thought')
  },
)
