import type { AppWindow } from '../harness/appWindow.ts'
import type { TourStops } from '../harness/walkStop.ts'
import { BAKERS } from '../steps/crews.ts'
import {
  addCatalogSource,
  addPluginCatalog,
  openCrews,
  openPlugins,
  openSkills,
  skillFile,
  switchOf,
  writeSkills,
} from '../steps/extensions.ts'
import { goToSetting, settingRow } from '../steps/settings.ts'
import { SKILL_SITE } from '../world/skillSite.ts'
import type { Place } from '../world/place.ts'

const prepareSkills = (place: Place) =>
  writeSkills(place, {
    '.claude/skills/release-notes/SKILL.md': skillFile(
      'release-notes',
      'Writes the release notes from the changes since the last tag, grouped by area.',
    ),
    '.agents/skills/commit/SKILL.md': skillFile('commit', 'Commits in small steps that say why.'),
    '.codex/skills/migrate/SKILL.md': 'Steps without a head',
    ...Object.fromEntries(
      Array.from({ length: 22 }, (_, index) => [
        `.claude/skills/recipe-${index}/SKILL.md`,
        skillFile(`recipe-${index}`, 'Bakes one more kind of bread.'),
      ]),
    ),
  })

const note = (summary: string, more: object = {}) => ({
  scope: 'global',
  category: 'user',
  summary,
  body: summary,
  polarity: 'positive',
  pinned: false,
  ...more,
})

async function reviewOven(app: AppWindow): Promise<void> {
  const { page, press } = app
  await openPlugins(app)
  await addCatalogSource(app)
  await press(page.getByRole('button', { name: 'oven', exact: true }))
  await press(page.getByRole('button', { name: 'Review oven' }))
}

export const stops: TourStops = {
  skills: {
    prepare: prepareSkills,
    async reach(app) {
      await openSkills(app)
      await switchOf(app, 'Turn off release-notes').waitFor()
    },
  },
  'skill-file': {
    prepare: prepareSkills,
    async reach(app) {
      await openSkills(app)
      await app.press(app.page.getByRole('button', { name: 'Open release-notes' }))
      await app.page.getByRole('heading', { name: 'How to release-notes' }).waitFor()
    },
  },
  'skill-import': {
    prepare: prepareSkills,
    async reach(app) {
      const { page, press } = app
      await openSkills(app)
      await press(page.getByRole('button', { name: 'Import from other agents' }))
      await press(page.getByRole('dialog').getByRole('button', { name: /^Claude/ }))
      await page.getByRole('checkbox', { name: /release-notes/ }).waitFor()
    },
  },
  'skill-marketplace': {
    env: SKILL_SITE,
    async reach(app) {
      await openSkills(app)
      await app.press(app.page.getByRole('button', { name: 'Browse marketplace' }))
      await app.page.getByRole('dialog').getByRole('searchbox').fill('tables')
      await app.page.getByText('tables-to-csv').waitFor()
    },
  },
  plugins: {
    prepare: addPluginCatalog,
    async reach(app) {
      await openPlugins(app)
      await addCatalogSource(app)
      await app.page.getByRole('button', { name: 'till', exact: true }).waitFor()
    },
  },
  'plugin-review': {
    prepare: addPluginCatalog,
    async reach(app) {
      await reviewOven(app)
      await app.page.getByText('https://orders.example/mcp').waitFor()
    },
  },
  'plugin-detail': {
    prepare: addPluginCatalog,
    async reach(app) {
      const { page, press } = app
      await reviewOven(app)
      await press(page.getByRole('button', { name: 'Install', exact: true }))
      await press(page.getByRole('button', { name: 'Open', exact: true }))
      await switchOf(app, 'Turn off Oven').waitFor()
    },
  },
  memory: {
    reach: (app) => goToSetting(app, 'Use memory', 'memory.enabled'),
  },
  memories: {
    seed: async ({ client }) => {
      for (const entry of [
        note('Write a test before you fix a bug.', { pinned: true }),
        note('Prices are in cents, everywhere but on the receipts.'),
        note('The design of the shop hangs in the kitchen.', { category: 'reference' }),
      ])
        await client.post('/api/memory/catalog', { action: 'save', entry })
    },
    async reach(app) {
      await goToSetting(app, 'Memories', 'memory.entries')
      await app.press(settingRow(app, 'memory.entries').getByRole('button', { name: 'Open' }))
      await app.page.getByText('Prices are in cents').waitFor()
    },
  },
  crews: {
    settings: { crews: [BAKERS] },
    async reach(app) {
      await openCrews(app)
      await app.page.getByRole('button', { name: 'Edit Bakers' }).waitFor()
    },
  },
  'crew-editor': {
    settings: { crews: [BAKERS] },
    async reach(app) {
      await openCrews(app)
      await app.press(app.page.getByRole('button', { name: 'Edit Bakers' }))
      await app.page.getByRole('dialog').getByRole('textbox', { name: 'Name' }).waitFor()
    },
  },
  crossagents: {
    on: ['desktop'],
    async reach({ page, press, ...app }) {
      await goToSetting({ page, press, ...app }, 'MCP servers', 'mcpServers.manage')
      await press(page.getByRole('button', { name: 'Choose who gets work' }))
      await page.getByText('Practice agent · Steady').waitFor()
    },
  },
}
