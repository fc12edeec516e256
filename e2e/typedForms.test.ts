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
import { installStandInAgent } from './world/standInAgent.ts'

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
  'keeps the prompt and images for "Continue in another agent" over a reload',
  {
    on: ['browser', 'phone'],
    prepare: (place) =>
      installStandInAgent(place, 'qwen', { models: { coder: 'Coder' }, says: 'I take over.' }),
  },
  async ({ page, press, openThread, reload, windowKind, world }) => {
    await openThread(world.threads.starred)
    if (windowKind === 'phone') await press(page.getByRole('button', { name: 'Thread actions' }))
    await press(page.getByRole('button', { name: 'Continue in another agent' }))
    const dialog = page.getByRole('dialog', { name: 'Continue in another agent' })
    const prompt = dialog.getByRole('textbox')
    await prompt.fill('Mend the ovens')
    await prompt.evaluate(async (field) => {
      const canvas = new OffscreenCanvas(8, 8)
      canvas.getContext('2d')!.fillRect(0, 0, 8, 8)
      const clipboardData = new DataTransfer()
      clipboardData.items.add(new File([await canvas.convertToBlob()], 'oven.png', { type: 'image/png' }))
      field.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }))
    })
    await dialog.getByText('oven.png').waitFor()
    await press(dialog.getByRole('tab', { name: 'Fork a new thread' }))
    await reload()
    await expect.poll(() => prompt.innerText()).toContain('Mend the ovens')
    await dialog.getByText('oven.png').waitFor()

    // A host that doesn't answer must not keep the dialog open. Closing it keeps the prompt.
    const fork = dialog.getByRole('button', { name: 'Fork', exact: true })
    await page.route('**/api/**', () => undefined)
    await press(fork)
    await press(dialog.getByRole('button', { name: 'Close' }))
    await dialog.waitFor({ state: 'detached' })
    await page.unrouteAll()
    await reload()
    await expect.poll(() => prompt.innerText()).toContain('Mend the ovens')
    await dialog.getByText('oven.png').waitFor()
    await press(fork)
    await page.getByText('I take over.').waitFor()
    await reload()
    await page.getByText('I take over.').waitFor()
    expect(await dialog.count()).toBe(0)
  },
)

journey(
  'forks a thread to another agent only once, even if the answer is lost and the user retries',
  {
    on: ['browser', 'phone'],
    prepare: (place) =>
      installStandInAgent(place, 'qwen', { models: { coder: 'Coder' }, says: 'I take over.' }),
    expectedErrors: [/504/],
  },
  async ({ page, press, openThread, windowKind, world }) => {
    await openThread(world.threads.starred)
    if (windowKind === 'phone') await press(page.getByRole('button', { name: 'Thread actions' }))
    await press(page.getByRole('button', { name: 'Continue in another agent' }))
    const dialog = page.getByRole('dialog', { name: 'Continue in another agent' })
    await press(dialog.getByRole('tab', { name: 'Fork a new thread' }))
    await page.route(/\/api\/threads\/[^/]+\/(command|history)/, async (route) => {
      await route.fetch()
      await route.fulfill({ status: 504, body: '' })
    })
    const fork = dialog.getByRole('button', { name: 'Fork', exact: true })
    await press(fork)
    await dialog.getByRole('alert').waitFor()
    await page.unrouteAll()
    await press(fork)
    await page.getByText('I take over.').waitFor()
    const known = JSON.stringify(await world.client.get('/api/snapshot'))
    expect(known.match(/"title":"[^"]*\(fork\)"/g)).toHaveLength(1)
  },
)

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
