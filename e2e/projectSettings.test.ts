/*
 * Changes a project's settings and brings back old work, in two journeys through the real screens.
 * The first fills in the settings, waits until the host has stored them, and then starts a thread
 * whose new worktree must show their effect on disk. The second restores an archived thread,
 * imports sessions that an agent had before, and continues one. Both compare the screen with a
 * fresh snapshot from the host.
 */
import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect } from 'vitest'
import type { Project } from '../renderer/contracts/records/projects/project.ts'
import type { Thread } from '../renderer/contracts/records/threads/thread.ts'
import { journey } from './harness/journey.ts'
import { picker } from './steps/picker.ts'
import {
  chooseOption,
  giveAgentAPast,
  goToProjectSection,
  openProjectSettings,
} from './steps/projectSettings.ts'

/**
 * The two lists of the host's snapshot that these journeys read.
 */
type Catalog = { projects: Project[]; threads: Thread[] }

journey(
  "saves a project's settings, and creates its worktrees accordingly",
  { on: ['browser', 'desktop'] },
  async (app) => {
    const { page, press, world } = app
    const { bakery } = world.projects
    const field = (name: string) => page.getByRole('textbox', { name, exact: true })
    const catalog = () => world.client.get<Catalog>('/api/snapshot')
    // Searches by the new name, so the result is undefined until the rename is stored. The poll
    // below simply tries again until then.
    const project = async () => (await catalog()).projects.find(({ name }) => name === 'Bakehouse')
    // The branch starts one commit behind, so its commit differs from the current one. A worktree
    // that ignored the base branch would fail the comparison of commits.
    bakery.git('branch', 'rye', 'HEAD~1')
    // Git ignores this file, so a checkout can't contain it. It can only reach the worktree
    // through the setting for copied files.
    bakery.write({ '.git/info/exclude': 'secret.txt', 'secret.txt': 'Sourdough' })

    await openProjectSettings(app, 'bakery')
    await goToProjectSection(app, 'General')
    // The spaces around the name must be trimmed, because the project is looked up as exactly
    // `Bakehouse`.
    await field('Name').fill(' Bakehouse ')
    await press(page.getByRole('button', { name: 'Project icon: Default' }))
    await page.getByRole('searchbox', { name: 'Search icons' }).fill('rocket')
    await page.keyboard.press('Enter')
    await page.getByRole('dialog', { name: 'Project icon' }).waitFor({ state: 'detached' })

    await goToProjectSection(app, 'Worktrees')
    await chooseOption(app, 'Base branch', 'rye')
    await chooseOption(app, 'Storage location', 'Inside the project')
    // Of these two lines, the comment is dropped and the other is trimmed, which leaves
    // `['secret.txt']`.
    await field('Copied files').fill('# Not this\n secret.txt ')
    await field('Setup command').fill('touch is-set-up')
    await goToProjectSection(app, 'Actions')
    await field('Name of the new action').fill('Bake')
    await field('Command of the new action').fill('echo baked')
    await press(page.getByRole('button', { name: 'Add action' }))
    // Wait for the host to store everything, because the reload below would cut off a save that is
    // still under way.
    await expect.poll(project).toMatchObject({
      icon: 'lucide:rocket',
      scripts: { actions: [{ name: 'Bake' }], worktreeCopyPatterns: ['secret.txt'] },
    })

    await app.reload()
    await app.openDraft('Bakehouse')
    await press(picker(page, 'Where the thread works'))
    await press(page.getByText('New worktree', { exact: true }))
    await app.send('Hello')
    // Gives undefined while no thread has a worktree inside the project, so it can be polled right
    // after sending.
    const worktree = async () =>
      (await catalog()).threads.find(({ worktreePath }) => worktreePath?.startsWith(bakery.path))
        ?.worktreePath
    await expect.poll(worktree).toContain(join(bakery.path, '.quorvane', 'worktrees'))
    const path = (await worktree())!
    expect(bakery.git('-C', path, 'rev-parse', 'HEAD')).toBe(bakery.git('rev-parse', 'rye'))
    expect(readFileSync(join(path, 'secret.txt'), 'utf8')).toBe('Sourdough')
    // The setup command may still be running when the thread already has its path, so its file is
    // polled for. The copied file is expected at once.
    await expect.poll(() => existsSync(join(path, 'is-set-up'))).toBe(true)
  },
)

journey(
  "restores an archived thread, imports an agent's earlier sessions, and continues one of them",
  { on: ['desktop', 'browser'], prepare: giveAgentAPast },
  async (app) => {
    const { page, press, world } = app
    const button = (name: string) => page.getByRole('button', { name, exact: true })
    const { archived } = world.threads

    await press(button('Settings'))
    await press(button('Archived threads'))
    await press(button(`Restore ${archived.title}`))
    await page.getByText('No archived threads.').waitFor()

    await press(button('Import'))
    // This choice decides where `The old mill` ends up. `The cold oven` must go to `handbook`
    // regardless.
    await chooseOption(app, 'Project for sessions without a folder', 'tides')
    await press(page.getByText('Select all'))
    await press(button('Import 2 sessions'))
    await expect.poll(() => page.getByText('Imported', { exact: true }).count()).toBe(2)
    const { projects, threads } = await world.client.get<Catalog>('/api/snapshot')
    // Follows a thread's title to its project's name. A missing thread gives undefined, which
    // fails the comparison.
    const projectOf = (title: string) =>
      projects.find(({ id }) => id === threads.find((thread) => thread.title === title)?.projectId)?.name
    expect(['The cold oven', 'The old mill'].map(projectOf)).toEqual(['handbook', 'tides'])

    await press(button('Back to app'))
    await button(archived.title).waitFor()
    await app.openThread({ title: 'The cold oven' })
    // The old message must be visible before the next prompt, to show that the imported history
    // was loaded and not just its title.
    await page.getByText('Nobody lit it.').waitFor()
    await app.send('think')
    await page.getByText('Retry three times').waitFor()
  },
)
