/*
 * Moves a thread to a second host that is paired first, and compares the checkouts on both sides.
 * The dialog is opened twice: once for a move that succeeds and archives the original, and once
 * for a move that becomes impossible because the other host stops.
 */
import { expect } from 'vitest'
import type { Thread } from '../renderer/contracts/records/threads/thread.ts'
import { journey } from './harness/journey.ts'
import type { App } from './harness/withApp.ts'
import { pairWithHost } from './steps/hosts.ts'
import { threadRow } from './steps/sidebar.ts'
import { type Checkout, checkoutAt } from './world/place.ts'

/** Returns the changed files, whether or not they are staged: moving a thread unstages them. */
const changes = ({ git }: Checkout) =>
  git('status', '--porcelain')
    .split('\n')
    .map((line) => line.trim().replace(/\s+/, ' '))

/**
 * Opens the dialog from the context menu of the thread's row and returns it once its text field is
 * there. The result is a locator, so it can still be used after a reload.
 */
async function askToMove(app: App, title: string) {
  await app.openContextMenu(threadRow(app, { title }))
  await app.press(app.page.getByRole('menuitem', { name: 'Move to another machine' }))
  const dialog = app.page.getByRole('dialog', { name: 'Move to another machine' })
  await dialog.getByRole('textbox').waitFor()
  return dialog
}

journey(
  'moves a thread with its changes to another host, and keeps it if that host is offline',
  // Requests fail after the test has stopped the other host.
  { on: ['browser', 'desktop'], expectedErrors: [/409|ERR_|WebSocket|Failed to (load|fetch)/] },
  async (app) => {
    const { page, press, world } = app
    const { starred, finished } = world.threads
    const other = await app.startOtherHost()
    await pairWithHost(app, await other.pairingLink())

    const dialog = await askToMove(app, starred.title)
    await dialog.getByText('With uncommitted changes').waitFor()
    await dialog.getByRole('textbox').fill('Which files changed?')
    // The dialog and its text must survive the reload, since the typed question is expected in the
    // moved thread.
    await app.reload()
    await dialog.getByText('With uncommitted changes').waitFor()
    await press(dialog.getByRole('button', { name: 'Move', exact: true }))
    await dialog.waitFor({ state: 'detached', timeout: 90_000 })
    await page.getByText('Which files changed?').first().waitFor()

    const [moved] = (await other.world.client.get<{ threads: Thread[] }>('/api/snapshot')).threads
    expect(moved).toMatchObject({ title: starred.title, forkedFrom: { threadId: starred.id } })
    const there = checkoutAt(other.world, moved!.worktreePath!)
    const { bakery } = world.projects
    // `changes` turns a staged `M  a.txt` and an unstaged ` M a.txt` both into `M a.txt`, so only
    // the kind of change and the path are compared.
    expect(changes(there)).toEqual(changes(bakery))
    expect(there.git('rev-parse', 'HEAD')).toBe(bakery.git('rev-parse', 'HEAD'))
    // The original is archived, not deleted. This can happen after the dialog has closed, hence
    // the poll.
    await expect.poll(async () => (await world.readThread(starred)).archived).toBe(true)

    // The dialog opens while the other host still runs, so it has to notice the loss by itself.
    const second = await askToMove(app, finished.title)
    await other.end()
    await second.getByText(/is offline\. Connect to it first\./).waitFor()
    expect(await second.getByRole('button', { name: 'Move', exact: true }).isDisabled()).toBe(true)
    await press(second.getByRole('button', { name: 'Cancel' }))
    expect(await world.readThread(finished)).toMatchObject({ archived: false, status: 'finished' })
  },
)
