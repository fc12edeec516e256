import { expect } from 'vitest'
import { journey } from './harness/journey.ts'
import { openMcpServers } from './steps/mcpServers.ts'
import { openNewSchedule, openSchedules, readSchedules } from './steps/schedules.ts'
import { goToSetting, settingRow } from './steps/settings.ts'

journey(
  'opens half-written forms again as they were, until they are saved or discarded',
  { on: ['browser', 'phone'] },
  async (app) => {
    const { page, press, reload, setting, world } = app
    const field = (name: string) => page.getByRole('textbox', { name, exact: true })
    const button = (name: string) => page.getByRole('button', { name, exact: true })

    await openSchedules(app)
    await openNewSchedule(app)
    await field('Name').fill('Nightly audit')
    await field('Prompt').fill('Look at the dependencies')
    await reload()
    await expect.poll(() => field('Prompt').inputValue()).toBe('Look at the dependencies')
    await press(button('Create'))
    await field('Name').waitFor({ state: 'detached' })
    expect(await readSchedules(world)).toMatchObject([{ name: 'Nightly audit' }])
    await reload()
    await page.getByText('Nightly audit').waitFor()
    expect(await field('Name').count()).toBe(0)

    // A phone shows the same page again; elsewhere the user comes back to it.
    const openMemories = () => goToSetting(app, 'Memories', 'memory.entries')
    await openMemories()
    await press(settingRow(app, 'memory.entries').getByRole('button', { name: 'Open' }))
    await press(button('Add'))
    await field('What to remember').fill('Never push on Fridays')
    await reload()
    if (setting !== 'phone') await openMemories()
    await expect.poll(() => field('What to remember').inputValue()).toBe('Never push on Fridays')
    await press(page.getByRole('dialog', { name: 'New memory' }).getByRole('button', { name: 'Add' }))
    await page.getByRole('listitem').filter({ hasText: 'Never push on Fridays' }).waitFor()
    await page.keyboard.press('Escape')

    await openMcpServers(app)
    await press(button('Add server'))
    await field('Name').fill('notes')
    await press(button('Environment variables'))
    await field('Variables').fill('TOKEN=hush')
    const stored = () => page.evaluate(() => JSON.stringify([sessionStorage, localStorage]))
    await expect.poll(stored).toContain('TOKEN=')
    expect(await stored()).not.toContain('hush')
    await reload()
    if (setting !== 'phone') await openMcpServers(app)
    await expect.poll(() => field('Variables').inputValue()).toBe('TOKEN=')
    await press(button('Cancel'))
    await reload()
    if (setting !== 'phone') await openMcpServers(app)
    await button('Add server').waitFor()
    expect(await field('Name').count()).toBe(0)
  },
)
