/*
 * Checks what a window does with a project that lives on a second host: its files, its terminal,
 * the sign-in of its agent, and attachments. Each journey first starts that host and pairs with it
 * through one helper, which returns the other host's world and the project's id. Threads and
 * agents are then set up in that other world, while the clicks happen in this app's window.
 * `app.world` is this machine and `world` the paired one, so mixing them up would test the wrong
 * host.
 */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect } from 'vitest'
import type { App } from './harness/withApp.ts'
import { journey } from './harness/journey.ts'
import { chooseFile, openThreadTool } from './steps/files.ts'
import { pairWithHost } from './steps/hosts.ts'
import { dropOn } from './steps/panes.ts'
import { installStandInAgent } from './world/standInAgent.ts'
import { installOpener, lastOpened } from './world/systemOpener.ts'

/** Pairs with another machine that has the project `loft`, which this one doesn't have. */
async function pairWithLoft(app: App) {
  // The project is added before the pairing, so the other host already has it when this app
  // connects. The id comes from that host, and callers pass it back to the same host.
  const other = await app.startOtherHost()
  const path = join(other.world.home, 'loft')
  mkdirSync(path)
  const { id: projectId } = await other.world.addProject(path)
  await pairWithHost(app, await other.pairingLink())
  return { world: other.world, projectId }
}

journey(
  'shows the files of the focused thread below the panes, and a hidden project of another machine again',
  { on: ['browser', 'desktop'] },
  async (app) => {
    const { page, press } = app
    const { world, projectId } = await pairWithLoft(app)
    const far = await world.addThread({ title: 'Under the roof', prompt: 'Hello', projectId })
    await app.openThread(far)
    await openThreadTool(app, 'Files')
    const tab = page.getByRole('button', { name: 'Files', exact: true })
    // Shares of the target's width and height: three quarters across and 95% down, so close to the
    // bottom edge.
    const spot = { x: 0.75, y: 0.95 }
    await dropOn(page, tab, page.getByRole('main'), spot, '.border-accent:text("Right")')
    // The filter skips a region of the same name that has no handle for moving it.
    const files = page.getByRole('region', { name: 'Files' }).filter({ has: page.getByLabel('Move Files') })
    await files.getByText('attic', { exact: true }).waitFor()
    // `loft` was created as an empty folder, so this message shows that the other machine's
    // listing has arrived.
    await files.getByText('This folder is empty.').waitFor()
    // The focus moves to a thread of this machine. The panel has to follow it, and the other
    // machine's name has to go.
    await app.openThread(app.world.threads.finished)
    await files.getByText('package.json').waitFor()
    await files.getByText('attic', { exact: true }).waitFor({ state: 'detached' })

    await press(page.getByRole('button', { name: 'All projects', exact: true }))
    await press(page.getByRole('button', { name: 'Options for loft' }))
    await press(page.getByRole('menuitem', { name: 'Stop showing here' }))
    // The title may appear in several places. When even the first match is gone, no match is left.
    const row = page.getByText(far.title, { exact: true })
    await row.first().waitFor({ state: 'detached' })
    // Hiding isn't deleting: the thread's row has to come back without a new pairing.
    await press(page.getByRole('button', { name: 'Show here' }))
    await row.first().waitFor()
  },
)

journey("names the machine on a phone's terminal page", { on: ['phone'] }, async (app) => {
  const { page, press } = app
  const { world, projectId } = await pairWithLoft(app)
  await app.openThread(await world.addThread({ title: 'Under the roof', prompt: 'Hello', projectId }))
  await press(page.getByRole('button', { name: 'Thread actions' }))
  await press(page.getByRole('button', { name: 'Project terminal' }))
  // Looks in the page header alone, so the machine's name elsewhere on the page wouldn't be
  // enough.
  await page.locator('[data-quorvane-mobile-page-header-actions]').getByText('attic').waitFor()
})

journey(
  'signs in to Codex on another machine with a code, which a terminal shows here',
  { on: ['phone', 'desktop', 'browser'] },
  async (app) => {
    const { page, press } = app
    const { world, projectId } = await pairWithLoft(app)
    installStandInAgent(world, 'codex-acp', { models: { one: 'One' }, isSignedOut: true })
    // The agent was installed after the host had started, so the host is told to look at its
    // agents again before the draft opens.
    await world.client.call('refreshAgentStatuses', { wslDistros: [] })
    const lastDraftConfig = { agentKind: 'codex', model: 'one' }
    // Makes the project's next draft use this agent, so the journey needn't choose it by hand.
    await world.client.post('/api/projects/command', { kind: 'set-draft-config', projectId, lastDraftConfig })
    await app.openDraft('loft')
    await press(page.getByRole('button', { name: 'Sign in', exact: true }))
    await page.getByText('Enter this code: RYE-1234').waitFor()
    await page.getByText('Signed in to Codex.').waitFor()
    await page.getByText('Not signed in').waitFor({ state: 'detached' })
  },
)

journey(
  'opens an attached PDF before it is sent to another machine, and from there',
  { on: ['desktop'], prepare: installOpener },
  async (app) => {
    const { page, press, world: here } = app
    const { world, projectId } = await pairWithLoft(app)
    await app.openThread(await world.addThread({ title: 'Under the roof', prompt: 'Hello', projectId }))
    const offer = join(here.home, 'offer.pdf')
    writeFileSync(offer, '%PDF-1.4')
    const opened = () => lastOpened(here)
    await press(page.getByRole('button', { name: 'Add to the message' }))
    await chooseFile(app, offer, () => press(page.getByText('Attach files')))
    await press(page.getByText('offer.pdf'))
    // Before sending, the opener gets an absolute path on this machine. The path may be that of a
    // copy, so the next check compares the content and not the name.
    await expect.poll(opened).toMatch(/^\/.*\.pdf$/)
    expect(readFileSync(opened(), 'utf8')).toBe('%PDF-1.4')

    await app.send('What does it say?')
    await page.getByText('What does it say?').waitFor()
    await press(page.getByText('offer.pdf').last())
    // The opener's last entry is still the earlier path until the new click takes effect. Waiting
    // for an http address keeps that old entry from being read as the result.
    await expect.poll(opened).toMatch(/^http/)
    expect(await (await fetch(opened())).text()).toBe('%PDF-1.4')
  },
)
