import { expect } from 'vitest'
import { journey } from './harness/journey.ts'
import { openSkills, skillFile, writeSkills } from './steps/extensions.ts'
import { hoverAndClick } from './steps/hoverUntil.ts'
import { addSchedule, openSchedules, readSchedules } from './steps/schedules.ts'
import { scripted } from './world/world.ts'

/* A user with a computer and a phone starts something on one of them, and continues on the other. */

journey(
  'overwrites changes from another device only when the user saves a second time',
  {
    on: ['phone'],
    expectedErrors: [/409/],
    prepare: (place) =>
      writeSkills(place, { '.claude/skills/notes/SKILL.md': skillFile('notes', 'Writes release notes.') }),
  },
  async (phone) => {
    const desk = await phone.openAnother('browser')
    await addSchedule(phone.world, { name: 'Nightly', prompt: 'Check the oven' })
    const prompts = async () => (await readSchedules(phone.world)).map(({ prompt }) => prompt)
    const devices = [phone, { ...phone, ...desk }]
    for (const app of devices) {
      await openSchedules(app)
      await app.press(app.page.getByRole('button', { name: 'Edit', exact: true }))
      await app.page.getByRole('textbox', { name: 'Prompt' }).fill(`Written on the ${app.windowKind}`)
    }
    const save = ({ page, press }: typeof desk) =>
      press(page.getByRole('button', { name: 'Save', exact: true }))
    await save(desk)
    await expect.poll(prompts).toEqual(['Written on the browser'])
    await save(phone)
    await phone.page.getByText('The prompt has changed in the meantime.').waitFor()
    expect(await prompts()).toEqual(['Written on the browser'])
    await save(phone)
    await expect.poll(prompts).toEqual(['Written on the phone'])
    await phone.press(phone.page.getByRole('button', { name: 'Edit', exact: true }))
    await phone.page.getByRole('textbox', { name: 'Prompt' }).fill('Written after lunch')
    const { id } = (await readSchedules(phone.world))[0]!
    await phone.world.client.post('/api/schedules/command', { kind: 'delete', id })
    await save(phone)
    await phone.page.getByText('This schedule has been deleted.').waitFor()
    await save(phone)
    await expect.poll(prompts).toEqual(['Written after lunch'])

    for (const app of devices) {
      await openSkills(app)
      await app.press(app.page.getByRole('button', { name: 'Open notes' }))
      const dialog = app.page.getByRole('dialog', { name: /^notes/ })
      await app.press(dialog.getByRole('button', { name: 'Edit' }))
      await dialog.getByRole('textbox').fill(`Written on the ${app.windowKind}`)
    }
    await save(desk)
    await desk.page.getByText('Written on the browser').waitFor()
    await save(phone)
    await phone.page.getByText('This skill has changed in the meantime.').waitFor()
    await save(phone)
    await phone.page.getByRole('dialog').getByRole('button', { name: 'Edit' }).waitFor()
    await phone.page.getByRole('dialog').getByText('Written on the phone').waitFor()
  },
)

journey(
  'keeps the text of a queued message that was removed on another device',
  { on: ['phone'], live: true },
  async (phone) => {
    const { page, press, world } = phone
    const desk = await phone.openAnother('browser')
    for (const app of [phone, desk]) await app.openThread(world.threads.working)
    await (await desk.enterComposer()).fill('Then bake')
    await desk.page.keyboard.press('Control+Enter')
    await press(page.getByRole('button', { name: 'Edit the queued message' }))
    await page.getByRole('textbox', { name: 'Edit the queued message' }).fill('Then bake rye')
    await hoverAndClick(
      desk.page.getByText('Then bake', { exact: true }),
      desk.page.getByRole('button', { name: 'Remove from the queue' }),
    )
    await press(page.getByRole('button', { name: 'Add to prompt' }))
    await expect
      .poll(() => page.getByRole('textbox', { name: 'Message', exact: true }).innerText())
      .toBe('Then bake rye')
  },
)

journey(
  "doesn't revert messages that another device sent after the user clicked Revert",
  { on: ['browser'], expectedErrors: [/409/] },
  async ({ page, press, openThread, world }) => {
    const thread = await world.addThread({ title: 'Buns', prompt: scripted('Bake buns', { say: 'Baked.' }) })
    await openThread(thread)
    await page.getByText('Baked.', { exact: true }).waitFor()
    let list = () => {}
    const isSlow = new Promise<void>((resolve) => (list = resolve))
    await page.route('**/api/git/call', async (route) => {
      if (/listFile(sToRevert|Checkpoints)/.test(route.request().postData() ?? '')) await isSlow
      await route.fallback()
    })
    await press(page.getByRole('button', { name: 'Revert to here' }).last())
    await press(page.getByRole('dialog').getByRole('button', { name: 'Revert', exact: true }))
    await world.prompt(thread, scripted('And rolls?', { say: 'Rolls, too.' }))
    await page.getByText('Rolls, too.', { exact: true }).waitFor()
    list()
    await page.getByText('Somebody has written there in the meantime').waitFor()
    await page.keyboard.press('Escape')
    await page.getByText('Rolls, too.', { exact: true }).waitFor()
  },
)
