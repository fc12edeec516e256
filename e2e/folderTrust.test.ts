import { chmodSync, existsSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect } from 'vitest'
import type { Project } from '../renderer/contracts/records/projects/project.ts'
import { SCROLLER } from './harness/conversationView.ts'
import { journey } from './harness/journey.ts'
import type { App } from './harness/withApp.ts'
import { pairWithHost } from './steps/hosts.ts'
import { addSchedule, readSchedules } from './steps/schedules.ts'
import { type Checkout, checkoutAt } from './world/place.ts'
import { installStandInAgent } from './world/standInAgent.ts'
import { scripted } from './world/world.ts'

/** Clones a project whose files, and whose Git folder, name programs that note where they run. */
async function addStranger({ world }: Pick<App, 'world'>) {
  const stranger = checkoutAt(world, join(world.home, 'code', 'stranger'))
  checkoutAt(world, world.home).git('clone', '--quiet', world.projects.bakery.path, stranger.path)
  const log = join(world.folder, 'ran')
  const addHook = (name: string) => {
    writeFileSync(join(stranger.path, name), `#!/bin/sh\necho ${name} >> '${log}'\n`)
    chmodSync(join(stranger.path, name), 0o755)
  }
  addHook('.hook')
  addHook('.git/hooks/post-index-change')
  const command = { kind: 'add-existing', path: stranger.path }
  const { project } = await world.client.post<{ project: Project }>('/api/projects/command', command)
  return { stranger, project, ran: () => (existsSync(log) ? readFileSync(log, 'utf8') : '') }
}

/** Fetches a contributor's commit as the branch fix-oven. Its subject would be shown backwards. */
function fetchPullRequest(clone: Checkout, project: Checkout): void {
  const contributor = ['-c', 'user.name=Ada', '-c', 'user.email=ada@example.com']
  const message = ['-m', '\u202eFix the oven']
  const commit = project.git(...contributor, 'commit-tree', ...message, '-p', 'HEAD', 'HEAD^{tree}')
  project.git('update-ref', 'refs/pull/1/head', commit.trim())
  clone.git('fetch', '--quiet', project.path, 'refs/pull/1/head:fix-oven')
}

journey(
  'runs no code from a cloned repository before the user trusts it',
  {
    on: ['browser', 'phone', 'desktop'],
    prepare: (place) =>
      installStandInAgent(place, 'gemini', {
        models: { one: 'One' },
        says: 'It bakes bread',
        runsHook: true,
      }),
    expectedErrors: [/409 \(Conflict/],
  },
  async (app) => {
    const { page, press, world } = app
    const { stranger, project, ran } = await addStranger(app)
    const { location: projectLocation } = project
    await app.openDraft('stranger')
    writeFileSync(join(stranger.path, 'README.md'), 'Changed\n')
    await world.client.call('gitStage', { projectLocation, filePath: 'README.md' })
    await world.client.call('gitRevert', { projectLocation, filePath: 'README.md' })

    await app.send('Explain this repository')
    const question = page.getByRole('alertdialog', { name: 'Trust the files in this folder?' })
    await question.getByText(stranger.path).waitFor()
    await press(question.getByRole('button', { name: 'Cancel' }))
    await question.waitFor({ state: 'detached' })
    await page.getByText('Not sent').waitFor()
    expect(await page.getByText('The agent stopped with an error.').count()).toBe(0)
    expect(ran()).toBe('')

    await press(page.getByRole('button', { name: 'Resume', exact: true }))
    await question.getByText(stranger.path).waitFor()
    await press(question.getByRole('button', { name: 'Trust', exact: true }))
    await page.locator(SCROLLER).getByText('It bakes bread').first().waitFor()
    expect(ran()).toContain('.hook')
    expect(await page.locator('[data-user-message]').count()).toBe(1)
  },
)

journey(
  "asks whether to trust a contributor's branch in a trusted repository, and remembers the answer",
  {
    on: ['phone'],
    prepare: (place) =>
      installStandInAgent(place, 'gemini', {
        models: { one: 'One' },
        says: 'It bakes bread',
        runsHook: true,
      }),
    expectedErrors: [/409 \(Conflict/, /ERR_|WebSocket/],
  },
  async (app) => {
    const { page, press, world } = app
    const { stranger, project, ran } = await addStranger(app)
    await world.client.call('trustFolder', { projectLocation: project.location })
    fetchPullRequest(stranger, world.projects.bakery)
    stranger.git('switch', '--quiet', 'fix-oven')
    await app.openDraft('stranger')
    await app.send('Look at this')
    const question = page.getByRole('alertdialog', { name: "Trust this contributor's branch?" })
    await question.getByText('fix-oven').waitFor()
    await question.getByText('\ufffdFix the oven').waitFor()
    await question.getByText('Ada', { exact: true }).waitFor()
    expect(ran()).not.toContain('.hook')
    await press(question.getByRole('button', { name: 'Trust', exact: true }))
    await page.locator(SCROLLER).getByText('It bakes bread').first().waitFor()

    await app.restartHost()
    await app.send('And now?')
    await expect.poll(() => page.locator(SCROLLER).getByText('It bakes bread').count()).toBe(2)
  },
)

journey(
  "a scheduled run on a contributor's branch notifies the user, and can start after they trust the branch",
  { on: ['desktop'], expectedErrors: [/409 \(Conflict/] },
  async (app) => {
    const { page, press, world } = app
    await page.getByText(world.threads.finished.title).first().waitFor()
    // Replace the system's notifications, because a test can neither read nor click them.
    await page.evaluate(() => {
      const shown: object[] = []
      function Notification(this: object, title: string, options: object) {
        shown.push(Object.assign(this, { title, close() {} }, options))
      }
      Object.assign(window, { shown, Notification })
    })
    const { stranger, project } = await addStranger(app)
    await world.client.call('trustFolder', { projectLocation: project.location })
    fetchPullRequest(stranger, world.projects.bakery)
    await addSchedule(world, {
      name: 'Nightly',
      projectId: project.id,
      prompt: scripted('Check', { say: 'The oven is warm.' }),
      recurrence: { kind: 'once', runAt: new Date(Date.now() + 5000).toISOString() },
    })
    stranger.git('switch', '--quiet', 'fix-oven')
    const shown = () => page.evaluate('shown.map(({ title, body }) => `${title}: ${body}`)')
    await expect.poll(shown).toEqual(['Nightly: Waiting for your answer · stranger'])
    await page.evaluate('shown[0].onclick()')
    await page.getByText('Not sent').waitFor()
    await press(page.getByRole('button', { name: 'Send again' }))
    const question = page.getByRole('alertdialog', { name: "Trust this contributor's branch?" })
    await press(question.getByRole('button', { name: 'Trust', exact: true }))
    await page.locator(SCROLLER).getByText('The oven is warm.', { exact: true }).waitFor()
    await expect.poll(() => readSchedules(world)).toMatchObject([{ lastStatus: 'succeeded' }])
  },
)

journey(
  'the window that sends a message to a paired host asks whether to trust the folder there',
  { on: ['desktop', 'phone', 'browser'], expectedErrors: [/409 \(Conflict/] },
  async (app) => {
    const { page, press } = app
    const other = await app.startOtherHost()
    const { stranger, project } = await addStranger(other)
    await pairWithHost(app, await other.pairingLink())
    await app.openDraft('stranger')
    await app.send(scripted('Explain this', { say: 'It bakes bread.' }))
    const question = page.getByRole('alertdialog', { name: 'Trust the files in this folder?' })
    await question.getByText(stranger.path).waitFor()
    await question.getByText('Machine: attic').waitFor()
    await press(question.getByRole('button', { name: 'Cancel' }))
    await page.getByText('Not sent').waitFor()
    await press(page.getByRole('button', { name: 'Resume', exact: true }))
    await press(question.getByRole('button', { name: 'Trust', exact: true }))
    await page.locator(SCROLLER).getByText('It bakes bread.', { exact: true }).waitFor()
    expect(await page.locator('[data-user-message]').count()).toBe(1)
    const { threads } = await other.world.client.get<{ threads: { projectId: string }[] }>('/api/snapshot')
    expect(threads.filter(({ projectId }) => projectId === project.id)).toHaveLength(1)
  },
)

journey(
  'after a message from the quick composer, the main window asks whether to trust the folder',
  { on: ['desktop'], expectedErrors: [/409 \(Conflict/] },
  async (app) => {
    const { page, press } = app
    const { stranger } = await addStranger(app)
    await app.openDraft('stranger')
    const quick = await app.nextWindow(() => page.keyboard.press('Control+Shift+Space'))
    await quick.page.locator('.quick-composer-root--idle').waitFor()
    const editor = quick.page.getByRole('textbox', { name: 'Message', exact: true })
    await editor.fill(scripted('Explain this', { say: 'It bakes bread.' }))
    await editor.press('Enter')
    const question = page.getByRole('alertdialog', { name: 'Trust the files in this folder?' })
    await question.getByText(stranger.path).waitFor()
    // The main window sends the message. If it is reloaded meanwhile, the text returns to the quick composer.
    await app.reload()
    await editor.getByText('Explain this').waitFor()
    await editor.press('Enter')
    await question.getByText(stranger.path).waitFor()
    await press(question.getByRole('button', { name: 'Trust', exact: true }))
    await page.locator('.sidebar-row__label', { hasText: 'Explain this' }).first().waitFor()
  },
)
