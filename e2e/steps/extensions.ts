/*
 * Puts skills and a plugin repository on disk, and opens the settings pages that deal with them.
 * For plugins, `addPluginCatalog` has to run before `addCatalogSource`: the first makes Git
 * resolve the address that the second types into the dialog. The dialog step then waits for the
 * catalog's name, which comes from the repository's `catalog.json`.
 */
import { appendFileSync, mkdirSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import type { AppWindow } from '../harness/appWindow.ts'
import { checkoutAt, type Checkout, type Place } from '../world/place.ts'
import { goToSetting } from './settings.ts'

/**
 * Both values go into the YAML front matter unquoted, so a description must not contain a colon
 * followed by a space.
 */
export const skillFile = (name: string, description: string) =>
  `---\nname: ${name}\ndescription: ${description}\n---\n\n# How to ${name}\n\n1. Look at the last changes.\n2. Say what they mean.\n`

/** Writes skills into the home folder, under the paths that real agents use. */
export function writeSkills({ home }: Place, files: Record<string, string>): void {
  for (const [path, text] of Object.entries(files)) {
    // Keys are paths relative to the home folder. Missing parent folders are created, and a file
    // that already exists is overwritten.
    const file = join(home, path)
    mkdirSync(dirname(file), { recursive: true })
    writeFileSync(file, text)
  }
}

export const openSkills = (app: AppWindow) => goToSetting(app, 'Skills', 'skills.manage')
export const openPlugins = (app: AppWindow) => goToSetting(app, 'Plugins', 'plugins.marketplace')
export const openCrews = (app: AppWindow) => goToSetting(app, 'Crews', 'crews.list')

/** The part of a switch that can be pressed. The input element itself is covered. */
export const switchOf = ({ page }: AppWindow, name: string | RegExp) =>
  page.locator('label', { has: page.getByRole('switch', { name }) })

export const CATALOG_ADDRESS = 'https://git.example/team/tools.git'

/** Adds a repository that offers two plugins. Git finds it under CATALOG_ADDRESS. */
export function addPluginCatalog(place: Place): Checkout {
  const path = join(place.folder, 'tools')
  const redirect = `[url "file://${path}"]\n\tinsteadOf = ${CATALOG_ADDRESS}\n`
  // Appending keeps the settings that the file already has.
  appendFileSync(join(place.home, '.gitconfig'), redirect)
  const repository = checkoutAt(place, path)
  repository.write({
    'catalog.json': JSON.stringify({
      name: 'Team tools',
      plugins: [
        {
          name: 'oven',
          description: 'Bake, test and ship the site from one place.',
          category: 'Developer tools',
          version: '1.2.0',
        },
        { name: 'till', description: 'Ask the till what was sold.', category: 'Analytics' },
      ],
    }),
    'plugins/oven/plugin.json': JSON.stringify({
      name: 'oven',
      version: '1.2.0',
      description: 'Bake, test and ship the site from one place.',
      quorvane: { title: 'Oven' },
    }),
    'plugins/oven/skills/oven/SKILL.md': skillFile('oven', 'Bakes the site.'),
    'plugins/oven/mcp.json': JSON.stringify({
      mcpServers: { orders: { url: 'https://orders.example/mcp' } },
    }),
    'plugins/till/plugin.json': JSON.stringify({ name: 'till' }),
    'plugins/till/skills/sales/SKILL.md': skillFile('sales', 'Sums up the sales.'),
  })
  // The commit needs the repository that this creates, so it has to come first.
  repository.git('init', '--quiet')
  repository.commit('Offer two plugins')
  return repository
}

export async function addCatalogSource({ page, press }: AppWindow): Promise<void> {
  await press(page.getByRole('button', { name: 'Sources', exact: true }))
  const dialog = page.getByRole('dialog', { name: 'Plugin sources' })
  await dialog.getByRole('textbox', { name: 'Add a source' }).fill(CATALOG_ADDRESS)
  await press(dialog.getByRole('button', { name: 'Add', exact: true }))
  // This name is not typed anywhere in the dialog. It stands in the repository's `catalog.json`,
  // so its appearance shows that the source was read.
  await dialog.getByText('Team tools').waitFor()
  // Names match by substring here, so `first` avoids an error if several buttons contain "Close".
  await press(dialog.getByRole('button', { name: 'Close' }).first())
}
