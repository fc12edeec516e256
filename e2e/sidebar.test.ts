/*
 * Tests the lists of threads and projects by mouse, keyboard and touch, and checks that changes
 * reach a second window, survive a reload or arrive at the host. Many steps move rows, and a menu
 * or drag started during such a move could hit the wrong one. The journeys therefore wait for the
 * new order, or for the drag marker to disappear, before they go on. Grouping is checked by
 * reading the threads from the world, the other results mostly by the titles and panes on screen.
 */
import type { Locator } from 'playwright-core'
import { expect } from 'vitest'
import type { AppWindow } from './harness/appWindow.ts'
import { journey } from './harness/journey.ts'
import { openThreadTool } from './steps/files.ts'
import { actOnFile, fileRow, openReview } from './steps/git.ts'
import { pickUpByKeys, dropOn, paneOf } from './steps/panes.ts'
import { chooseListView, listedTitles, threadRow } from './steps/sidebar.ts'

/**
 * The entries of the menu have the role `button` in windows used by finger and `menuitem`
 * elsewhere, so the locator depends on the window.
 */
async function chooseInMenu(app: AppWindow, thread: { title: string }, name: string) {
  await app.openContextMenu(threadRow(app, thread))
  await app.press(app.page.getByRole(app.byFinger ? 'button' : 'menuitem', { name, exact: true }))
}

journey(
  'renames, stars, archives and deletes threads, and shows the changes in a second client',
  { on: ['desktop', 'phone'] },
  async (app) => {
    const { finished, starred, failed } = app.world.threads
    const other = await app.openAnother('browser')
    if (app.windowKind === 'phone') await chooseInMenu(app, finished, 'Rename')
    else {
      // The double click starts renaming and also opens the thread. Wait for the thread's text, so
      // that the name is typed after opening has finished and the field is shown to survive it.
      await threadRow(app, finished).dblclick()
      await app.page.getByText('That was the tour.').first().waitFor()
    }
    await app.page.getByRole('textbox', { name: 'Rename' }).fill('A tour')
    await app.page.keyboard.press('Enter')
    const firstTitle = async () => (await listedTitles(app))[0]
    await chooseInMenu(app, starred, 'Unstar')
    // Wait until the rows have moved, so that they don't move while the next menu is open.
    await expect.poll(firstTitle).not.toBe(starred.title)
    await chooseInMenu(app, { title: 'A tour' }, 'Star')
    await chooseInMenu(app, failed, 'Archive')

    // The second client isn't reloaded, so it has to receive the new name, the star and the
    // archiving on its own.
    await expect.poll(async () => (await listedTitles(other))[0]).toBe('A tour')
    await threadRow(other, failed).waitFor({ state: 'detached' })
    await app.reload()
    await expect.poll(firstTitle).toBe('A tour')

    // A thread that is deleted must also close in the windows that have it open.
    for (const window of [app, other]) {
      await window.openThread(starred)
      await window.page.getByText('has 17 lines').waitFor()
    }
    await Promise.all([app.settle(), other.settle()])
    // The command comes from neither window, so both have to learn of the deletion from the host.
    await app.world.command(starred, { kind: 'delete' })
    for (const window of [app, other])
      await window.page.getByText('has 17 lines').waitFor({ state: 'detached' })
    await threadRow(other, starred).waitFor({ state: 'detached' })
  },
)

journey(
  'keeps manual order, groups and collapsed sections of the sidebar over a reload',
  { on: ['desktop', 'browser'] },
  async (app) => {
    const { page, press } = app
    const { finished, inWorktree } = app.world.threads
    // `indexOf` gives -1 for a missing title, which would count as above everything: -1 < 3 is
    // true. Hence the check that `one` is listed. If `other` is missing, no index is below -1, and
    // the result is false as well.
    const isAbove = async (one: { title: string }, other: { title: string }) => {
      const titles = await listedTitles(app)
      return titles.includes(one.title) && titles.indexOf(one.title) < titles.indexOf(other.title)
    }
    const sections = page.getByRole('navigation', { name: 'Threads' }).getByRole('group')
    const firstProjects = () =>
      sections.evaluateAll((all) => all.slice(0, 3).map(({ ariaLabel }) => ariaLabel))
    const project = (name: string) => sections.getByText(name, { exact: true })
    await chooseListView(app, 'Grouped by project')
    await chooseListView(app, 'Manual order')
    // The initial order isn't fixed here. Find out which thread is lower, so that dragging it
    // above the other always changes something.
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
    // The locator only matches while the section is expanded, so this press collapses it. After
    // the reload it must be found with `expanded: false`.
    await press(page.getByRole('button', { name: /^tides/, expanded: true }))
    await dropOn(page, project('tides'), project('bakery'), { x: 0.5, y: 0.3 }, '[data-dnd-dragging]')
    await expect.poll(firstProjects).toEqual(['Home', 'tides', 'bakery'])
    await page.locator('[data-dnd-dragging]').waitFor({ state: 'detached' })
    await app.settle()
    await app.reload()
    await expect.poll(() => isAbove(lower, upper)).toBe(true)
    await page.getByRole('button', { name: /^tides/, expanded: false }).waitFor()
    await expect.poll(firstProjects).toEqual(['Home', 'tides', 'bakery'])

    // Sort by keyboard while a thread is open. The thread's pane also accepts dropped rows, but the row must
    // stay in the list.
    await app.openThread(finished)
    // Opening a thread moves the focus to the message field. If that happened after the row was
    // picked up, the arrow key would go to the field.
    await page.getByRole('textbox', { name: 'Message', exact: true }).and(page.locator(':focus')).waitFor()
    // The drag above left `upper` below `lower`, so moving it up restores the order found at the
    // start.
    await pickUpByKeys(page, threadRow(app, upper))
    await page.locator('[data-dnd-dragging]').waitFor()
    await page.keyboard.press('ArrowUp')
    await expect.poll(() => isAbove(upper, lower)).toBe(true)
    await page.keyboard.press('Space')
    await page.locator('[data-dnd-dragging]').waitFor({ state: 'detached' })
    // The row must get the focus back after the drop, so that keyboard users can continue from
    // there.
    await threadRow(app, upper).and(page.locator(':focus')).waitFor()
    await expect.poll(() => isAbove(upper, lower)).toBe(true)

    await chooseListView(app, 'Last updated')
    await app.openThread(finished)
    await dropOn(page, threadRow(app, inWorktree), paneOf(page, finished), { x: 0.95, y: 0.5 })
    await paneOf(page, inWorktree).waitFor()
    await chooseInMenu(app, finished, 'Group open threads')
    // The group takes its name from the thread whose menu was used, and the other thread must
    // carry it too.
    await expect.poll(async () => (await app.world.readThread(inWorktree)).groupName).toBe(finished.title)
    // Wait until the list shows the new group. The rows move when it appears, and an open menu would move
    // with them.
    await sections.getByRole('button', { name: finished.title, expanded: true }).waitFor()
    await chooseInMenu(app, inWorktree, 'Ungroup')
    // The menu removed `inWorktree`, but the check reads `finished`: a group of two must not live
    // on with a single member.
    await expect.poll(async () => (await app.world.readThread(finished)).groupId).toBeUndefined()

    // Closing the pane of a grouped thread must also remove the thread from its group.
    await dropOn(page, threadRow(app, inWorktree), paneOf(page, finished), { x: 0.95, y: 0.5 })
    await paneOf(page, inWorktree).waitFor()
    await chooseInMenu(app, finished, 'Group open threads')
    await expect.poll(async () => (await app.world.readThread(inWorktree)).groupName).toBe(finished.title)
    await press(paneOf(page, inWorktree).getByRole('button', { name: 'Close thread' }))
    await expect.poll(async () => (await app.world.readThread(finished)).groupId).toBeUndefined()
  },
)

journey("the Tab key reaches the buttons of a list's rows", {}, async (app) => {
  const { finished } = app.world.threads
  // Starts at the row's first button and allows four presses of Tab to reach the named one.
  // `count()` doesn't wait, so each check sees the focus as it is after that press. If no press
  // gets there, the error names the button, which says more than a timeout.
  const tabFrom = async (row: Locator, to: string) => {
    await row.getByRole('button').first().focus()
    const button = row.getByRole('button', { name: to })
    for (let presses = 0; presses < 4; presses++) {
      await app.page.keyboard.press('Tab')
      if (await button.and(app.page.locator(':focus')).count()) return
    }
    throw new Error(`Tab does not reach ${to}.`)
  }
  await openReview(app, finished)
  await tabFrom(fileRow(app, 'Changes', 'src/discounts.ts'), 'Stage')
  const row = app.page.locator('[data-sidebar-thread]', { hasText: finished.title })
  await tabFrom(row, `Archive ${finished.title}`)
})

journey('removes a project with its threads, after asking', { on: ['desktop', 'browser'] }, async (app) => {
  const { page, press, world } = app
  await press(page.getByRole('button', { name: 'All projects' }))
  await press(page.getByRole('button', { name: 'Options for tides' }))
  await press(page.getByRole('menuitem', { name: 'Remove project' }))
  await press(page.getByRole('alertdialog').getByRole('button', { name: 'Remove project' }))
  await threadRow(app, world.threads.failed).waitFor({ state: 'detached' })
  // The snapshot is searched as text. With its quotation marks, `"tides"` matches only a complete
  // string or key, so a longer string such as `"/home/tides"` wouldn't count.
  await expect
    .poll(async () => JSON.stringify(await world.client.get('/api/snapshot')))
    .not.toContain('"tides"')
})

journey(
  'a tablet shows the actions of each row, and opens no keyboard when a thread is opened',
  { on: ['tablet'] },
  async (app) => {
    const { page, press, world } = app
    const { finished } = world.threads
    await press(threadRow(app, finished))
    await page.getByText('That was the tour.').first().waitFor()
    const composer = page.getByRole('textbox', { name: 'Message', exact: true })
    // A focused text field would bring up the on-screen keyboard and cover part of the thread.
    expect(await composer.and(page.locator(':focus')).count()).toBe(0)
    // In portrait format the list covers the thread, so opening a thread must close the list.
    await page.setViewportSize({ width: 820, height: 1180 })
    // This button is there only while the list is collapsed. Its return after the thread is chosen
    // shows that the list has closed, and its disappearance in landscape format shows that the
    // list is back.
    const expand = page.getByRole('button', { name: 'Expand sidebar' })
    await press(expand)
    await press(threadRow(app, world.threads.starred))
    await expand.waitFor()
    await page.setViewportSize({ width: 1180, height: 820 })
    await expand.waitFor({ state: 'detached' })
    await chooseInMenu(app, finished, 'Star')
    await expect.poll(async () => (await listedTitles(app))[0]).toBe(finished.title)
    const row = threadRow(app, finished)
    // Measure the row after starring has moved it to the top. The tap below uses the width, and
    // the swipe uses both values.
    const { x, width } = (await row.boundingBox())!
    // Tap where mouse users see buttons. On a touchscreen, this must open the thread.
    await row.tap({ position: { x: width - 8, y: 8 } })
    await paneOf(page, finished).waitFor()
    await press(threadRow(app, world.threads.starred))
    await paneOf(page, world.threads.starred).waitFor()
    // Swipes from the middle of the row to 10 pixels from the right edge of the 1180 pixel window.
    // With x = 10 and a width of 280, the middle is at 150 and the distance is 1170 - 10 - 140 =
    // 1020, which ends at 1170.
    await app.swipe(row, { x: 1170 - x - width / 2 })
    await paneOf(page, finished).waitFor()
    // Both threads now have a pane. Close the other one, so that the tool opened next belongs to
    // `finished`.
    await press(paneOf(page, world.threads.starred).getByRole('button', { name: 'Close thread' }))
    await paneOf(page, world.threads.starred).waitFor({ state: 'detached' })
    await openThreadTool(app, 'Changes')
    await actOnFile(app, 'Changes', 'src/discounts.ts', 'Stage')
    await fileRow(app, 'Staged', 'src/discounts.ts').waitFor()
  },
)
