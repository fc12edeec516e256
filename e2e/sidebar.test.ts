import { expect } from 'vitest'
import type { AppWindow } from './harness/appWindow.ts'
import { journey } from './harness/journey.ts'
import { dropOn, paneOf } from './steps/panes.ts'
import { chooseListView, listedTitles, threadRow } from './steps/sidebar.ts'

async function chooseInMenu(app: AppWindow, thread: { title: string }, name: string) {
  await app.openContextMenu(threadRow(app, thread))
  await app.press(app.page.getByRole(app.setting === 'phone' ? 'button' : 'menuitem', { name, exact: true }))
}

journey(
  'renames, stars and archives threads, and a second client follows',
  { on: ['desktop', 'phone'] },
  async (app) => {
    const { finished, starred, failed } = app.world.threads
    const other = await app.openAnother('browser')
    await chooseInMenu(app, finished, 'Rename')
    await app.page.getByRole('textbox', { name: 'Rename' }).fill('A tour')
    await app.page.keyboard.press('Enter')
    await chooseInMenu(app, starred, 'Unstar')
    await chooseInMenu(app, { title: 'A tour' }, 'Star')
    await chooseInMenu(app, failed, 'Archive')

    await expect.poll(async () => (await listedTitles(other))[0]).toBe('A tour')
    await threadRow(other, failed).waitFor({ state: 'detached' })
    await app.reload()
    await expect.poll(async () => (await listedTitles(app))[0]).toBe('A tour')
  },
)

journey(
  'keeps an order made by hand, groups and folds over a reload',
  { on: ['desktop', 'browser'] },
  async (app) => {
    const { page, press } = app
    const { finished, inWorktree } = app.world.threads
    const isAbove = async (one: { title: string }, other: { title: string }) => {
      const titles = await listedTitles(app)
      return titles.includes(one.title) && titles.indexOf(one.title) < titles.indexOf(other.title)
    }
    await chooseListView(app, 'Grouped by project')
    await chooseListView(app, 'Manual order')
    const [upper, lower] = (await isAbove(finished, inWorktree))
      ? [finished, inWorktree]
      : [inWorktree, finished]
    await dropOn(
      page,
      threadRow(app, lower),
      threadRow(app, upper),
      { x: 0.5, y: 0.3 },
      '[data-dnd-dragging]',
    )
    await expect.poll(() => isAbove(lower, upper)).toBe(true)
    await page.locator('[data-dnd-dragging]').waitFor({ state: 'detached' })
    await press(page.getByRole('button', { name: /^tides/, expanded: true }))
    await app.settle()
    await app.reload()
    await expect.poll(() => isAbove(lower, upper)).toBe(true)
    await page.getByRole('button', { name: /^tides/, expanded: false }).waitFor()

    await chooseListView(app, 'Last updated')
    await app.openThread(finished)
    await dropOn(page, threadRow(app, inWorktree), paneOf(page, finished), { x: 0.95, y: 0.5 })
    await paneOf(page, inWorktree).waitFor()
    await chooseInMenu(app, finished, 'Group open threads')
    await expect.poll(async () => (await app.world.readThread(inWorktree)).groupName).toBe(finished.title)
    await chooseInMenu(app, inWorktree, 'Ungroup')
    await expect.poll(async () => (await app.world.readThread(finished)).groupId).toBeUndefined()
  },
)

journey('removes a project with its threads, after asking', { on: ['desktop', 'browser'] }, async (app) => {
  const { page, press, world } = app
  await press(page.getByRole('button', { name: 'All projects' }))
  await press(page.getByRole('button', { name: 'Options of tides' }))
  await press(page.getByRole('menuitem', { name: 'Remove project' }))
  await press(page.getByRole('alertdialog').getByRole('button', { name: 'Remove project' }))
  await threadRow(app, world.threads.failed).waitFor({ state: 'detached' })
  await expect
    .poll(async () => JSON.stringify(await world.client.get('/api/snapshot')))
    .not.toContain('"tides"')
})
