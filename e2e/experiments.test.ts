import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect } from 'vitest'
import type { Project } from '../renderer/contracts/records/projects/project.ts'
import { journey } from './harness/journey.ts'
import { watchTerminalScreen } from './harness/openTerminal.ts'
import { hoverAndClick } from './steps/hoverUntil.ts'
import {
  addDecidedExperiment,
  addExperiment,
  button,
  judge,
  runExperiment,
  withJudge,
} from './steps/experiments.ts'

journey(
  "runs an experiment with three candidates, merges the judge's winner and discards the rest",
  { on: ['desktop'], env: { SHELL: '/bin/bash' }, ...withJudge },
  async (app) => {
    const { page, press, world } = app
    const { tides } = world.projects
    await runExperiment(app)
    await press(button(app, '+3 −0 1 file'))
    await page
      .getByRole('button', { name: /tides\.txt/ })
      .first()
      .waitFor()
    await judge(app)
    await page
      .getByText('Quick practice · High · Practice agent (Solution 2) is the most complete.')
      .waitFor()
    await press(button(app, 'Done'))

    // The merge removes all worktrees, and would end a server that the user has started there.
    const { run, screen } = await watchTerminalScreen(app)
    await press(button(app, /^Open candidate 1/))
    await page.getByRole('textbox', { name: 'Message', exact: true }).waitFor()
    await page.keyboard.press('Control+`')
    await expect.poll(screen).toContain('tides')
    await run('sleep 600')
    const projectLocation = { kind: 'posix', path: tides.path }
    const programs = () => world.client.call('listShellPrograms', { projectLocation })
    await expect.poll(programs).toMatchObject({ programs: [{ program: 'sleep' }] })
    await app.openContextMenu(button(app, 'Note the tides'))
    await press(page.getByRole('menuitem', { name: 'Open experiment' }))
    await app.reload()
    await press(button(app, 'More ways to finish'))
    await press(page.getByRole('menuitem', { name: /^Merge/ }))
    const question = page.getByRole('alertdialog')
    await question.getByText('sleep', { exact: true }).waitFor()
    // The winner's changes are merged, and so aren't lost.
    const lost = await question.getByRole('listitem').filter({ hasText: 'tides.txt' }).allTextContents()
    expect(lost.map((name) => name.replace(/.*-/, ''))).toEqual(['1: tides.txt', '3: tides.txt'])
    // Merging one agent's solution discards those of the others. "Cancel" must have the focus, so that Enter
    // doesn't do this by accident.
    await page.locator('button:focus', { hasText: 'Cancel' }).waitFor()
    await press(button(app, 'Merge'))
    await page.getByText('This experiment is done.').waitFor()
    expect(readFileSync(join(tides.path, 'tides.txt'), 'utf8')).toBe('1\n2\n')
    await expect.poll(() => tides.git('branch', '--list', 'quorvane/*')).toBe('')
    await press(button(app, /^Open candidate 1/))
    await page.getByText('Noted.', { exact: true }).waitFor()

    await expect.poll(() => button(app, 'Note the tides').count()).toBe(1)
    await hoverAndClick(button(app, 'Note the tides'), button(app, 'Delete Note the tides'))
    await press(button(app, 'Discard'))
    await expect.poll(() => page.getByText('Note the tides').count()).toBe(0)
    await expect.poll(() => world.client.get('/api/experiments')).toHaveProperty('experiments', {})
  },
)

journey(
  'creates a pull request from the candidate that the user chose, and keeps all threads',
  { on: ['desktop'], ...withJudge },
  async (app) => {
    const { page, press, world } = app
    const { tides } = world.projects
    await runExperiment(app)
    await press(button(app, 'Crown candidate 3'))
    await press(button(app, 'Create PR'))
    await page.getByText('Pull request #2 was opened.').waitFor()
    await page.getByRole('region', { name: 'Experiment' }).waitFor({ state: 'detached' })
    const pushed = tides.git('branch', '--remotes', '--list', 'origin/quorvane/*').trim()
    expect(tides.git('show', `${pushed}:tides.txt`)).toBe('1\n2\n3\n')
    await button(app, 'Quick practice · High · Practice agent').waitFor()
    expect(tides.git('branch', '--list', 'quorvane/*').trim().split('\n')).toHaveLength(3)
  },
)

journey(
  'starts new threads with the crew that won an experiment',
  { on: ['desktop'], seed: addDecidedExperiment },
  async (app) => {
    const { page, press, world } = app
    await hoverAndClick(button(app, 'Warn of spring tides'), button(app, 'Open experiment'))
    await press(button(app, 'Use Bakers for new threads'))
    const crews = async () => {
      const { projects } = await world.client.get<{ projects: Project[] }>('/api/snapshot')
      return projects.map(({ lastDraftConfig }) => lastDraftConfig?.crew?.name)
    }
    // Wait until the host has stored the chosen crew, because a reloaded page gets it from the host.
    await expect.poll(crews).toContain('Bakers')
    await app.reload()
    await app.openDraft('tides')
    await page.getByRole('button', { name: /Bakers/ }).waitFor()
  },
)

journey(
  "shows that a candidate's worktree is missing or not ready yet",
  { on: ['desktop'], seed: (world) => addExperiment(world, { status: 'running' }) },
  async ({ page, press }) => {
    await press(page.getByText('quick', { exact: true }).first())
    await page.getByText('This candidate has no worktree to work in.').waitFor()
    await press(page.getByText('steady', { exact: true }).first())
    await page.getByText("This candidate's worktree isn't ready yet.").waitFor()
  },
)
