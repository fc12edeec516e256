import { execFileSync } from 'node:child_process'
import { readFile } from 'node:fs/promises'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { expect } from 'vitest'
import { journey } from './harness/journey.ts'
import { openMcpServers } from './steps/mcpServers.ts'
import { chooseToAddProject } from './steps/projects.ts'
import { openNewSchedule, openSchedules, readSchedules } from './steps/schedules.ts'
import { goToSetting, settingRow } from './steps/settings.ts'

journey(
  'restores half-written forms after a reload until they are saved or discarded',
  { on: ['browser', 'phone'] },
  async (app) => {
    const { page, press, reload, windowKind, world } = app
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

    // Phones show the same page again after a reload. Elsewhere, the user has to return to it.
    const openMemories = () => goToSetting(app, 'Memories', 'memory.entries')
    await openMemories()
    await press(settingRow(app, 'memory.entries').getByRole('button', { name: 'Open' }))
    await press(button('Add'))
    await field('What to remember').fill('Never push on Fridays')
    await reload()
    if (windowKind !== 'phone') await openMemories()
    await expect.poll(() => field('What to remember').inputValue()).toBe('Never push on Fridays')
    await press(page.getByRole('dialog', { name: 'New memory' }).getByRole('button', { name: 'Add' }))
    await page.getByRole('listitem').filter({ hasText: 'Never push on Fridays' }).waitFor()
    // Wait for the dialog to close, because the list shows the new note before that.
    await field('What to remember').waitFor({ state: 'detached' })
    await page.locator(':is([role=dialog], [role=dialog] *):focus').waitFor()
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
    if (windowKind !== 'phone') await openMcpServers(app)
    await expect.poll(() => field('Variables').inputValue()).toBe('TOKEN=')
    await press(button('Cancel'))
    await reload()
    if (windowKind !== 'phone') await openMcpServers(app)
    await button('Add server').waitFor()
    expect(await field('Name').count()).toBe(0)
  },
)

journey(
  'restores the form for a new project after a reload, but not the password in the repository address',
  { on: ['desktop', 'phone'] },
  async (app) => {
    const { page, press, reload, windowKind } = app
    const field = (name: string) => page.getByRole('textbox', { name, exact: true })
    if (windowKind === 'phone') {
      await press(page.getByRole('button', { name: 'More', exact: true }))
      await press(page.getByRole('button', { name: 'Projects', exact: true }))
      await press(page.getByRole('button', { name: 'Add a project' }))
      await press(page.getByRole('button', { name: 'Clone a repository' }))
    } else {
      await chooseToAddProject(app, 'Clone a repository')
      await press(page.getByRole('tab', { name: 'Address' }))
    }
    await field('Repository address').fill('https://me:hush@example.com/sea/buoys.git')
    if (windowKind === 'phone') {
      await page.goBack()
      await press(page.getByRole('button', { name: 'Clone a repository' }))
      expect(await field('Repository address').inputValue()).toContain('buoys.git')
    }
    await reload()
    await expect
      .poll(() => field('Repository address').inputValue())
      .toBe('https://example.com/sea/buoys.git')
    if (windowKind === 'phone') {
      await page.keyboard.press('Escape')
      await press(page.getByRole('button', { name: 'Discard' }))
    } else await press(page.getByRole('button', { name: 'Cancel' }))
    await field('Repository address').waitFor({ state: 'detached' })
    await reload()
    expect(await page.getByRole('dialog').count()).toBe(0)
  },
)

journey('keeps showing the progress of a clone after a reload', { on: ['desktop'] }, async (app) => {
  const { page, press, reload, world } = app
  const remotes = join(world.folder, 'remotes')
  execFileSync('git', ['update-server-info'], { cwd: join(remotes, 'tides.git') })
  let answer = () => {}
  const isAnswered = new Promise<void>((resolve) => (answer = resolve))
  const server = createServer(async ({ url = '' }, response) => {
    await isAnswered
    const file = await readFile(join(remotes, url.replace(/\?.*/, ''))).catch(() => undefined)
    response.writeHead(file ? 200 : 404).end(file)
  }).listen(0, '127.0.0.1')
  try {
    await chooseToAddProject(app, 'Clone a repository')
    await press(page.getByRole('tab', { name: 'Address' }))
    const address = page.getByRole('textbox', { name: 'Repository address' })
    await address.fill(`http://127.0.0.1:${(server.address() as AddressInfo).port}/tides.git`)
    await page.getByRole('textbox', { name: 'Folder name' }).fill('ebb')
    await page.keyboard.press('Enter')
    const progress = page.getByRole('status').getByText('Folder: ebb')
    await progress.waitFor()
    await reload()
    await progress.waitFor()
    answer()
    await page.getByRole('button', { name: 'Switch project' }).getByText('ebb').waitFor()
    expect(await page.getByRole('dialog').count()).toBe(0)
  } finally {
    answer()
    server.close()
  }
})

journey(
  'restores a half-written answer in another tab, and offers to keep it if the thread is deleted',
  { on: ['browser'], live: true },
  async (app) => {
    const { page, world } = app
    await app.openThread(world.threads.needsReply)
    const answer = (of: typeof page) => of.getByPlaceholder('Type your own answer')
    await answer(page).fill('Neap tides, too')
    const tab = await page.context().newPage()
    await tab.goto(page.url())
    await page.close()
    await expect.poll(() => answer(tab).inputValue()).toBe('Neap tides, too')
    await world.command(world.threads.needsReply, { kind: 'delete' })
    await tab.getByRole('button', { name: 'Keep the text for a new thread' }).waitFor()
  },
)
