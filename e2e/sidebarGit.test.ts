/*
 * Drives Git actions and deletions from the sidebar's thread rows and checks the outcome on disk
 * or through Git as well as on the page. The menu helper opens a row's context menu and presses
 * entries in order, while the other helper finds buttons inside the sidebar. Within a journey the
 * steps share one world, so their order matters: a refused merge comes before the accepted one,
 * and a program has to be running before the dialogs can name it.
 */
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { expect } from 'vitest'
import { journey } from './harness/journey.ts'
import { watchTerminalScreen } from './harness/openTerminal.ts'
import type { App } from './harness/withApp.ts'
import { openThreadTool } from './steps/files.ts'
import { sidebarRow } from './steps/panes.ts'

/**
 * Limits the search to the sidebar, so a button of the same name elsewhere can't match. Playwright
 * ignores `exact` when the name is a regular expression.
 */
const control = ({ page }: App, name: string | RegExp) =>
  page.locator('.quorvane-shell-sidebar').getByRole('button', { name, exact: true })

/**
 * Presses the labels in the order given, so a submenu's parent has to come before its entry. The
 * exact match matters for 'Delete', which would otherwise also match 'Merge, then delete worktree
 * and threads'.
 */
async function chooseInMenu(app: App, thread: { title: string }, ...labels: string[]): Promise<void> {
  await app.openContextMenu(sidebarRow(app.page, thread))
  for (const name of labels) await app.press(app.page.getByRole('menuitem', { name, exact: true }))
}

journey(
  'pulls from the sidebar, and merges and deletes a worktree only when it is clean',
  { on: ['desktop', 'browser'] },
  async (app) => {
    const { page, press, world } = app
    const { bakery, tides } = world.projects
    await press(control(app, 'Pull 1 commit').first())
    // The press returns before the pull has necessarily finished, so the newest commit's subject
    // is polled.
    await expect.poll(() => tides.git('log', '-1', '--format=%s')).toContain('List the harbours')
    await expect.poll(() => control(app, 'Pull 1 commit').count()).toBe(0)

    // Chosen twice below: the first attempt must be refused, and the second must get as far as the
    // confirmation.
    const mergeAndRemove = () =>
      chooseInMenu(app, world.threads.inWorktree, 'Git', 'Merge, then delete worktree and threads')
    await mergeAndRemove()
    await page.getByText('The worktree has uncommitted changes.').waitFor()
    // Commits on both sides, so the second attempt has work to merge and no longer meets the
    // refusal above.
    bakery.commit('Give discounts', {})
    world.worktree.commit('Explain gift cards', {})
    await mergeAndRemove()
    await press(page.getByRole('alertdialog').getByRole('button', { name: 'Delete worktree' }))
    await sidebarRow(page, world.threads.inWorktree).waitFor({ state: 'hidden' })
    // A hidden row doesn't prove that the folder is gone, so the disk is checked separately.
    await expect.poll(() => existsSync(world.worktree.path)).toBe(false)
    // Needs no poll: the merge comes before the deletion, so the text must be in the project once
    // the folder has gone.
    expect(bakery.read('docs/gift-cards.md')).toContain('three years')
  },
)

journey(
  'asks before it deletes a worktree with uncommitted files, even if the user disabled that question',
  { on: ['browser'] },
  async (app) => {
    const { page, press, world } = app
    await press(control(app, /^Review changes in gift-cards/))
    await page.locator('.quorvane-git-review-panel').getByText('gift-cards.md').waitFor()

    // Uses another thread to switch the question off, which keeps the worktree's thread for the
    // real check.
    await chooseInMenu(app, world.threads.failed, 'Delete')
    const question = page.getByRole('dialog', { name: 'Delete this thread?' })
    await press(question.getByText("Don't ask again"))
    await press(question.getByRole('button', { name: 'Delete' }))
    await sidebarRow(page, world.threads.failed).waitFor({ state: 'hidden' })

    // Drops what the page held in memory, so the next deletion starts from what was stored.
    await app.reload()
    await chooseInMenu(app, world.threads.inWorktree, 'Delete')
    // This dialog has another role and name than the ordinary question above, so that one can't
    // satisfy the wait.
    const named = page.getByRole('alertdialog', { name: 'Delete worktree?' })
    await named.getByText('docs/gift-cards.md').waitFor()
    await press(named.getByRole('button', { name: 'Delete worktree' }))
    await expect.poll(() => existsSync(world.worktree.path)).toBe(false)
    // A second notice replaces the first one, which takes a moment to disappear.
    await page
      .getByText(/^What was deleted is kept until/)
      .last()
      .waitFor()
    const [copy = ''] = world.projects.bakery
      .git('for-each-ref', '--format=%(refname)', 'refs/quorvane/copies')
      .split('\n')
    // The copy is a commit laid out like a Git stash: comparing it with its first parent lists
    // changes to tracked files, and its third parent holds the untracked ones. The two lists are
    // joined because the file may be in either.
    const changes = world.projects.bakery.git('diff', '--name-only', `${copy}^1`, copy)
    const newFiles = world.projects.bakery.git('ls-tree', '-r', '--name-only', `${copy}^3`)
    expect(changes + newFiles).toContain('docs/gift-cards.md')
  },
)

journey(
  'ends the programs in a worktree only when the worktree is deleted, and keeps a copy of its files',
  { on: ['browser'], env: { SHELL: '/bin/bash' } },
  async (app) => {
    const { page, press, world } = app
    const { inWorktree } = world.threads
    const place = world.worktree.path
    // Written straight to disk and never committed, so after the deletion its text can come only
    // from the kept copy.
    writeFileSync(join(place, 'orders.log'), 'nowhere else')
    const { run, screen } = await watchTerminalScreen(app)
    await app.openThread(inWorktree)
    await openThreadTool(app, 'Terminal')
    // Waits for output from the shell before typing, as a command sent too early could get lost.
    await expect.poll(screen).toContain('gift-cards')
    // Ten minutes outlast the journey, so a count of zero at the end means that the program was
    // ended, not that it finished.
    await run('sleep 600')

    // Asks the host rather than the page, so the count doesn't depend on what a dialog shows.
    const programs = async () => {
      const projectLocation = { kind: 'posix', path: place }
      const answer = await world.client.call<{ programs: object[] }>('listShellPrograms', { projectLocation })
      return answer.programs.length
    }
    await expect.poll(programs).toBe(1)
    await chooseInMenu(app, inWorktree, 'Mark as done')
    await page.getByText('Done (2)').waitFor()

    await press(page.getByRole('button', { name: 'All projects' }))
    await press(page.getByRole('button', { name: 'Options for bakery' }))
    await press(page.getByRole('menuitem', { name: 'Remove project' }))
    const removal = page.getByRole('alertdialog')
    await removal.getByText('sleep', { exact: true }).waitFor()
    // Cancelling must leave the program running, which the count further down confirms.
    await press(removal.getByRole('button', { name: 'Cancel' }))

    await chooseInMenu(app, inWorktree, 'Delete')
    const question = page.getByRole('dialog', { name: 'Delete this thread?' })
    for (const name of ['orders.log', 'sleep']) await question.getByText(name, { exact: true }).waitFor()
    // Read once, without polling: marking the thread as done, the cancelled removal and the still
    // open question must all have left the program alone.
    expect(await programs()).toBe(1)
    await press(question.getByRole('button', { name: 'Delete' }))
    const kept = page.getByText(/\.quorvane-deleted/).last()
    await kept.waitFor()
    // The notice ends in the path of the copy, and its last segment names the folder. A text
    // ending in '.quorvane-deleted/abc' gives 'abc', looked up beside the worktree's former place.
    const folder = join(dirname(place), '.quorvane-deleted', (await kept.innerText()).split('/').at(-1)!)
    expect(readFileSync(join(folder, 'orders.log'), 'utf8')).toBe('nowhere else')
    await expect.poll(programs).toBe(0)
  },
)
