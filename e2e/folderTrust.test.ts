import { chmodSync, existsSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect } from 'vitest'
import type { Project } from '../renderer/contracts/records/projects/project.ts'
import { SCROLLER } from './harness/conversationView.ts'
import { journey } from './harness/journey.ts'
import type { App } from './harness/withApp.ts'
import { checkoutAt } from './world/place.ts'
import { installStandInAgent } from './world/standInAgent.ts'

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
    expectedErrors: [/409 \(Conflict/, /404.*\/history/],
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
  "asks again to trust a repository on a contributor's branch, and remembers the answer",
  {
    on: ['phone'],
    prepare: (place) =>
      installStandInAgent(place, 'gemini', {
        models: { one: 'One' },
        says: 'It bakes bread',
        runsHook: true,
      }),
    expectedErrors: [/409 \(Conflict/, /404.*\/history/, /ERR_|WebSocket/],
  },
  async (app) => {
    const { page, press, world } = app
    const { stranger, project, ran } = await addStranger(app)
    await world.client.call('trustFolder', { projectLocation: project.location })
    stranger.git('fetch', '--quiet', world.projects.bakery.path, 'main:fix-oven')
    stranger.git('switch', '--quiet', 'fix-oven')
    await app.openDraft('stranger')
    await app.send('Look at this')
    const question = page.getByRole('alertdialog', { name: "Trust this contributor's branch?" })
    await question.getByText('fix-oven').waitFor()
    expect(ran()).not.toContain('.hook')
    await press(question.getByRole('button', { name: 'Trust', exact: true }))
    await page.locator(SCROLLER).getByText('It bakes bread').first().waitFor()

    await app.restartHost()
    await app.send('And now?')
    await expect.poll(() => page.locator(SCROLLER).getByText('It bakes bread').count()).toBe(2)
  },
)
