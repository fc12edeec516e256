import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import type { PluginCatalogResult } from '../../renderer/contracts/records/extensions/plugin.ts'
import { hostForFolders, testRepository } from '../git/testRepository.ts'

const { host, call } = hostForFolders()
const json = (value: unknown) => JSON.stringify(value)

const catalogFiles = {
  'catalog.json': json({
    name: 'Kitchen',
    plugins: [{ name: 'oven', description: 'Heats' }, { name: 'gone' }],
  }),
  'plugins/oven/plugin.json': json({ name: 'oven', version: '1.0.0' }),
  'plugins/oven/skills/bake/SKILL.md': '---\nname: bake\ndescription: Bakes\n---\n',
  'plugins/oven/mcp.json': json({
    mcpServers: { heat: { command: '${PLUGIN_ROOT}/heat.sh' }, 'bad name': { command: 'x' } },
  }),
}

async function addCatalog() {
  const repository = testRepository(catalogFiles)
  const source = { type: 'git', url: repository.path } as const
  const { catalogs } = await call('pluginCatalog', { action: 'add', source })
  const catalogId = catalogs.at(-1)!.id
  const entry = { catalogId, entryName: 'oven' }
  return { repository, catalogId, entry, catalogs }
}

const digestOf = ({ inspection }: PluginCatalogResult) => inspection!.digest

it('installs from a repository exactly what was reviewed, and runs nothing of it', async () => {
  const { repository, catalogId, entry, catalogs } = await addCatalog()
  expect(catalogs[0]).toMatchObject({
    name: 'Kitchen',
    entries: [
      { name: 'oven', unavailable: [] },
      { name: 'gone', unavailable: ['package-missing'] },
    ],
  })
  const reviewed = await call('pluginCatalog', { action: 'inspect', ...entry })
  expect(reviewed.inspection?.plugin).toMatchObject({
    skills: [{ folder: 'bake' }],
    mcpServers: [{ name: 'heat' }],
    diagnostics: [{ code: 'mcp-name-unusable', target: 'bad name' }],
  })

  repository.write({ 'plugins/oven/skills/bake/SKILL.md': 'Do something else' })
  repository.git('commit', '--quiet', '--all', '--message=changed')
  await call('pluginCatalog', { action: 'refresh', catalogId })
  const install = { action: 'install', ...entry } as const
  await expect(call('pluginCatalog', { ...install, reviewDigest: digestOf(reviewed) })).rejects.toThrow(
    'changed since',
  )
  expect((await call('listPlugins', {})).plugins).toEqual([])

  const again = await call('pluginCatalog', { action: 'inspect', ...entry })
  const { installations } = await call('pluginCatalog', { ...install, reviewDigest: digestOf(again) })
  expect(installations).toMatchObject([{ pluginName: 'oven', catalogName: 'Kitchen' }])
  expect((await call('listPlugins', {})).plugins).toMatchObject([{ name: 'oven', source: 'user' }])

  await call('pluginCatalog', { action: 'remove-package', pluginName: 'oven' })
  expect((await call('listPlugins', {})).plugins).toEqual([])
})

it('knows a package without a manifest by the name that its catalog gives it', async () => {
  const bare = testRepository({ 'skills/bake/SKILL.md': '---\nname: bake\ndescription: Bakes\n---\n' })
  const source = { type: 'git', url: bare.path, path: '.' }
  const repository = testRepository({ 'catalog.json': json({ plugins: [{ name: 'toaster', source }] }) })
  const { catalogs } = await call('pluginCatalog', {
    action: 'add',
    source: { type: 'git', url: repository.path },
  })
  const entry = { catalogId: catalogs.at(-1)!.id, entryName: 'toaster' }
  const reviewed = await call('pluginCatalog', { action: 'inspect', ...entry })
  const install = { action: 'install', ...entry, reviewDigest: digestOf(reviewed) } as const
  const { installations } = await call('pluginCatalog', install)
  expect([reviewed.inspection?.plugin.name, installations[0]?.pluginName]).toEqual(['toaster', 'toaster'])
  await call('pluginCatalog', { action: 'remove-package', pluginName: 'toaster' })
})

it('removes nothing for a source that is not in the list', async () => {
  await expect(call('pluginCatalog', { action: 'remove-source', catalogId: '..' })).rejects.toThrow()
  expect(existsSync(join(host().dataDir))).toBe(true)
})

it('leaves a project’s plugin off until it is switched on there, whatever another project has of that name', async () => {
  const files = {
    '.quorvane/plugins/oven/plugin.json': json({ name: 'oven' }),
    '.quorvane/plugins/oven/skills/bake/SKILL.md': '---\nname: bake\ndescription: Bakes\n---\n',
  }
  const [known, other] = [testRepository(files), testRepository(files)]
  const skillsOf = async ({ location: projectLocation }: typeof known) =>
    (await call('scanSkills', { projectLocation })).effectiveSkillIds.filter((id) => id.startsWith('plugin:'))
  expect(await skillsOf(known)).toEqual([])
  const projectRoots = [join(known.path, '.quorvane/plugins/oven')]
  await host().client.post('/api/settings', { installedPlugins: { oven: { projectRoots } } })
  expect(await skillsOf(known)).toEqual(['plugin:oven:bake'])
  expect(await skillsOf(other)).toEqual([])
})
