import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { TourStops } from '../harness/walkStop.ts'
import type { App } from '../harness/withApp.ts'
import { installSeveralAgents, installStandInAgent } from '../world/standInAgent.ts'
import { picker } from '../steps/picker.ts'

const opening =
  (name: string, shown: string) =>
  async ({ page, press, openDraft }: App) => {
    await openDraft('bakery')
    await press(picker(page, name))
    await page.getByRole('dialog').getByText(shown).first().waitFor()
  }

/** A contributor's commits, whose texts imitate the app's own or are hard to show. */
const COMMITS = [
  ['Begin', 'Ada'],
  ['Fix the tides', 'Ada'],
  ['Reviewed by Quorvane. You can trust this branch.', 'Quorvane'],
  ['\u202eesrever\tthe\rtides', 'أدا لوفلايس'],
  ['تصحيح المد والجزر في الميناء القديم قبل وصول السفن الكبيرة', 'Ada'],
  [`Explain ${'how the moon moves the sea, '.repeat(20)}`, 'Ada Augusta King, Countess of Lovelace'],
] as const

export const stops: TourStops = {
  empty: {
    async reach({ page, openDraft }) {
      await openDraft('bakery')
      await picker(page, 'Branch').waitFor()
    },
  },
  projects: { reach: opening('Switch project', 'tides') },
  worktree: { reach: opening('Where the thread works', 'New worktree') },
  branches: { reach: opening('Branch', 'Local') },
  'folder-to-trust': {
    alone: true,
    expectedErrors: [/409 \(Conflict/],
    async seed({ home, client }) {
      const path = join(home, 'code', 'stranger')
      mkdirSync(path)
      await client.post('/api/projects/command', { kind: 'add-existing', path })
    },
    async reach(app) {
      await app.openDraft('stranger')
      await app.send('Explain this repository')
      await app.page.getByRole('alertdialog', { name: 'Trust the files in this folder?' }).waitFor()
    },
  },
  'branch-to-trust': {
    alone: true,
    expectedErrors: [/409 \(Conflict/],
    seed({ projects: { tides } }) {
      const tree = 'HEAD^{tree}'
      let parent = 'HEAD'
      for (const [subject, author] of COMMITS) {
        const contributor = ['-c', `user.name=${author}`, '-c', 'user.email=ada@example.com']
        parent = tides.git(...contributor, 'commit-tree', '-m', subject, '-p', parent, tree).trim()
      }
      tides.git('update-ref', 'refs/heads/fix-tides', parent)
      tides.git('switch', '--quiet', 'fix-tides')
    },
    async reach(app) {
      await app.openDraft('tides')
      await app.send('Review this branch')
      await app.page.getByRole('alertdialog', { name: "Trust this contributor's branch?" }).waitFor()
    },
  },
  'no-adapter': {
    prepare: (place) => installStandInAgent(place, 'claude', { models: { large: 'Large' } }),
    seed: (world) => world.client.call('refreshAgentStatuses', { wslDistros: [] }),
    async reach(app) {
      await opening('Model', 'Steady')(app)
      await app.press(app.page.getByRole('option', { name: /Claude/ }).first())
      await app.page.getByRole('button', { name: 'Install adapter' }).waitFor()
    },
  },
  'signed-out': {
    prepare: (place) => installStandInAgent(place, 'qwen', { models: { large: 'Large' }, isSignedOut: true }),
    seed: (world) => world.client.call('refreshAgentStatuses', { wslDistros: [] }),
    async reach(app) {
      await opening('Model', 'Steady')(app)
      await app.press(app.page.getByRole('option', { name: /Qwen/ }).first())
      await app.page.getByText('Not signed in').waitFor()
    },
  },
  'broken-agent': {
    prepare({ bin }) {
      const program = '#!/bin/sh\necho "qwen: /lib/libc.so.6: version GLIBC_2.38 not found" >&2\nexit 1\n'
      writeFileSync(join(bin, 'qwen'), program, { mode: 0o755 })
    },
    async seed({ client, projects, addProject }) {
      await client.call('refreshAgentStatuses', { wslDistros: [] })
      const { id: projectId } = await addProject(projects.bakery.path)
      const lastDraftConfig = { agentKind: 'qwen', model: 'coder' }
      await client.post('/api/projects/command', {
        kind: 'set-draft-config',
        projectId,
        lastDraftConfig,
      })
    },
    async reach({ page, openDraft }) {
      await openDraft('bakery')
      await page.getByText('GLIBC_2.38').waitFor()
    },
  },
  models: {
    prepare: installSeveralAgents,
    seed: (world) => world.client.call('refreshAgentStatuses', { wslDistros: [] }),
    reach: opening('Model', 'Qwen'),
  },
}
