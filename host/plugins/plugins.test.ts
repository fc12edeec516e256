/*
 * Runs the plugin procedures against a real host and real git repositories, from adding a catalog
 * through inspecting, installing, updating and removing its packages. An inspection returns a
 * digest, which the test passes back when it installs or updates. The tests that use `call` share
 * one host and its data folder, so a test that installs a package also removes it at the end.
 * Catalogs can stay behind, which is why tests look for their own at the end of the list.
 */
import { spawn } from 'node:child_process'
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { expect, it, onTestFinished } from 'vitest'
import type { PluginCatalogResult } from '../../renderer/contracts/records/extensions/plugin.ts'
import { hostForFolders, testRepository } from '../git/testRepository.ts'
import { readPlugin } from './readPlugin.ts'

const { host, call } = hostForFolders()
const json = (value: unknown) => JSON.stringify(value)

/**
 * The second entry has no folder in the repository, so it is listed as `package-missing`. The
 * server `bad name` contains a space and must be reported without affecting `heat`. The quotes
 * around `${PLUGIN_ROOT}` are single, so the text reaches the file unchanged.
 */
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

/**
 * Creates a new repository for each call, so a test can commit changes without affecting another.
 * The host may still list catalogs of earlier tests, and the one just added is the last.
 */
async function addCatalog() {
  const repository = testRepository(catalogFiles)
  const source = { type: 'git', url: repository.path } as const
  const { catalogs } = await call('pluginCatalog', { action: 'add', source })
  const catalogId = catalogs.at(-1)!.id
  const entry = { catalogId, entryName: 'oven' }
  return { repository, catalogId, entry, catalogs }
}

/**
 * The assertion makes a test fail here if an answer has no inspection, instead of sending an
 * undefined digest.
 */
const digestOf = ({ inspection }: PluginCatalogResult) => inspection!.digest

it('installs a plugin only in the version that the user has reviewed', async () => {
  const { repository, catalogId, entry, catalogs } = await addCatalog()
  // Index 0 is the new catalog only because no earlier test in this file has added one. Keep this
  // test first, or use `at(-1)`.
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

  // Changes the package after the inspection. The host sees the commit only after the refresh, and
  // from then on the first digest describes contents that are no longer offered.
  repository.write({ 'plugins/oven/skills/bake/SKILL.md': 'Do something else' })
  repository.git('commit', '--quiet', '--all', '--message=changed')
  await call('pluginCatalog', { action: 'refresh', catalogId })
  const install = { action: 'install', ...entry } as const
  await expect(call('pluginCatalog', { ...install, reviewDigest: digestOf(reviewed) })).rejects.toThrow(
    'changed since',
  )
  // The refused installation must not leave a plugin behind.
  expect((await call('listPlugins', {})).plugins).toEqual([])

  // The same request succeeds with a digest of the new contents, so only the outdated digest was
  // the reason for the refusal.
  const again = await call('pluginCatalog', { action: 'inspect', ...entry })
  const { installations } = await call('pluginCatalog', { ...install, reviewDigest: digestOf(again) })
  expect(installations).toMatchObject([{ pluginName: 'oven', catalogName: 'Kitchen' }])
  expect((await call('listPlugins', {})).plugins).toMatchObject([{ name: 'oven', source: 'user' }])

  await call('pluginCatalog', { action: 'remove-package', pluginName: 'oven' })
  expect((await call('listPlugins', {})).plugins).toEqual([])
})

// Without a plugin.json, `readPlugin` falls back to the folder name it is given. The path `.`
// makes the whole repository the package, so the name `toaster` can only come from the catalog's
// entry.
it("uses the catalog's name for a package without a manifest", async () => {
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

it("stores a catalog's password only among the secrets, and deletes it with the catalog", async () => {
  const repository = testRepository(catalogFiles)
  const address = await serveWithPassword(repository.path, 'alex:s3cret')
  // With a string as its pattern, `replace` changes only the first `//`, so the name and password
  // land directly before the host.
  const url = address.replace('//', '//alex:s3cret@')
  // The lookahead rejects a message that contains the wrong password anywhere. The `s` flag lets
  // the dot match line breaks too, because git's errors can span several lines.
  await expect(
    call('pluginCatalog', { action: 'add', source: { type: 'git', url: url.replace('s3cret', 'wr0ng') } }),
  ).rejects.toThrow(/^(?!.*wr0ng)/s)
  const { catalogs } = await call('pluginCatalog', { action: 'add', source: { type: 'git', url } })
  const { id: catalogId, source } = catalogs.at(-1)!
  // The catalog's source is returned without the name and password.
  expect(source).toEqual({ type: 'git', url: address })
  // The server answers 401 without the password, and the listed address no longer contains it. So
  // this refresh only succeeds if the host finds the password among its secrets.
  await call('pluginCatalog', { action: 'refresh', catalogId })
  // Searches the bytes of every file under the data folder, so a password that git wrote to a
  // clone's configuration would be found too.
  const holders = () =>
    readdirSync(host().dataDir, { recursive: true, withFileTypes: true })
      .filter((file) => file.isFile() && readFileSync(join(file.parentPath, file.name)).includes('s3cret'))
      .map(({ name }) => name)
  expect(holders()).toEqual(['secrets.json'])
  await call('pluginCatalog', { action: 'remove-source', catalogId })
  expect(holders()).toEqual([])
})

it('can update a plugin after its source was removed and added again', async () => {
  const { repository, catalogId, entry } = await addCatalog()
  const reviewed = await call('pluginCatalog', { action: 'inspect', ...entry })
  await call('pluginCatalog', { action: 'install', ...entry, reviewDigest: digestOf(reviewed) })
  // Removing the source leaves the plugin installed, and its installation still refers to the id
  // of the removed catalog.
  await call('pluginCatalog', { action: 'remove-source', catalogId })
  const source = { type: 'git', url: repository.path } as const
  const { catalogs, installations } = await call('pluginCatalog', { action: 'add', source })
  // Adding the same address again must give the same id. Otherwise the installation would refer to
  // a catalog that no longer exists.
  expect(catalogs.at(-1)!.id).toBe(installations[0]!.catalogId)
  await call('pluginCatalog', { action: 'remove-package', pluginName: 'oven' })
})

it("gives agents an installed plugin's skills, even after an update renames the plugin", async () => {
  // The ids have the form `plugin:<plugin>:<skill folder>`. The filter drops skills from other
  // places.
  const pluginSkills = async () =>
    (await call('scanSkills', {})).effectiveSkillIds.filter((id) => id.startsWith('plugin:'))
  const { repository, catalogId, entry } = await addCatalog()
  const reviewed = await call('pluginCatalog', { action: 'inspect', ...entry })
  await call('pluginCatalog', { action: 'install', ...entry, reviewDigest: digestOf(reviewed) })
  expect(await pluginSkills()).toEqual(['plugin:oven:bake'])
  // Only the manifest's name changes. The catalog still lists the entry as `oven`, so the update
  // is requested under that name although the plugin is called `stove` afterwards.
  repository.write({ 'plugins/oven/plugin.json': json({ name: 'stove', version: '2.0.0' }) })
  repository.git('commit', '--quiet', '--all', '--message=renamed')
  await call('pluginCatalog', { action: 'refresh', catalogId })
  const again = await call('pluginCatalog', { action: 'inspect', ...entry })
  await call('pluginCatalog', { action: 'update', ...entry, reviewDigest: digestOf(again) })
  // `toMatchObject` also compares the length of an array, so this fails if `oven` is still listed
  // beside `stove`.
  expect((await call('listPlugins', {})).plugins).toMatchObject([{ name: 'stove' }])
  expect(await pluginSkills()).toEqual(['plugin:stove:bake'])
  await call('pluginCatalog', { action: 'remove-package', pluginName: 'stove' })
  // An empty folder shows that neither the copy under the old name nor a temporary copy is left.
  expect(readdirSync(join(host().dataDir, 'plugins'))).toEqual([])
})

it.each([
  ['git@forge.example:kitchen/tools.git', 'https://'],
  ['tools', 'https://'],
  ['/no/such/folder', "doesn't exist"],
])('explains which plugin sources are valid when the user enters "%s"', async (path, reason) => {
  const source = { type: 'local', path } as const
  await expect(call('pluginCatalog', { action: 'add', source })).rejects.toThrow(reason)
})

// Used as a folder name, the id `..` would point to the parent folder, so a deletion that trusted
// it would remove more than one catalog.
it('refuses to remove an unknown plugin source, and deletes no files', async () => {
  await expect(call('pluginCatalog', { action: 'remove-source', catalogId: '..' })).rejects.toThrow()
  expect(existsSync(join(host().dataDir))).toBe(true)
})

it("keeps a project's plugin off until it is enabled there, even if another project has enabled it", async () => {
  const files = {
    '.quorvane/plugins/oven/plugin.json': json({ name: 'oven' }),
    '.quorvane/plugins/oven/skills/bake/SKILL.md': '---\nname: bake\ndescription: Bakes\n---\n',
  }
  const [known, other] = [testRepository(files), testRepository(files)]
  const skillsOf = async ({ location: projectLocation }: typeof known) =>
    (await call('scanSkills', { projectLocation })).effectiveSkillIds.filter((id) => id.startsWith('plugin:'))
  expect(await skillsOf(known)).toEqual([])
  // A plugin is enabled by the absolute path of its folder. `other` has a plugin with the same
  // name and contents, but its path isn't in the list, so it stays off.
  const projectRoots = [join(known.path, '.quorvane/plugins/oven')]
  await host().client.post('/api/settings', { installedPlugins: { oven: { projectRoots } } })
  expect(await skillsOf(known)).toEqual(['plugin:oven:bake'])
  expect(await skillsOf(other)).toEqual([])
})

/** Serves a repository over HTTP with a password, like a private repository on GitHub. */
async function serveWithPassword(path: string, nameAndPassword: string): Promise<string> {
  const server = createServer((request, response) => {
    const expected = `Basic ${Buffer.from(nameAndPassword).toString('base64')}`
    // The `www-authenticate` header is needed because git sends its first request without the
    // password, and repeats it with the password after this answer.
    if (request.headers.authorization !== expected)
      return void response.writeHead(401, { 'www-authenticate': 'Basic realm="forge"' }).end()
    const [pathname, query = ''] = request.url!.split('?')
    // Runs git's own CGI program. For `/.git/info/refs?service=git-upload-pack`, it gets the path
    // `/.git/info/refs` and the query `service=git-upload-pack`. Without `GIT_HTTP_EXPORT_ALL`, it
    // would refuse repositories that aren't marked for export.
    const backend = spawn('git', ['http-backend'], {
      env: {
        ...process.env,
        GIT_PROJECT_ROOT: path,
        GIT_HTTP_EXPORT_ALL: '1',
        REQUEST_METHOD: request.method,
        PATH_INFO: pathname,
        QUERY_STRING: query,
        CONTENT_TYPE: request.headers['content-type'],
        HTTP_CONTENT_ENCODING: request.headers['content-encoding'],
      },
    })
    request.pipe(backend.stdin)
    const output: Buffer[] = []
    backend.stdout.on('data', (bytes: Buffer) => output.push(bytes))
    // `close` comes after the output streams have ended, while `exit` can come before the last
    // bytes.
    backend.once('close', () => {
      const answer = Buffer.concat(output)
      // CGI output consists of header lines, an empty line and the body. The body can be binary,
      // so only the part before the separator becomes text, and adding 4 skips the separator's
      // bytes.
      const bodyStart = answer.indexOf('\r\n\r\n')
      const lines = answer.subarray(0, bodyStart).toString().split('\r\n')
      response
        .writeHead(200, Object.fromEntries(lines.map((line) => line.split(': ') as [string, string])))
        .end(answer.subarray(bodyStart + 4))
    })
  })
  // Port 0 lets the system choose a free port, so the address is known only after listening has
  // begun.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  onTestFinished(() => void server.close())
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}/.git`
}

it('reports the line in which a manifest is invalid JSON', () => {
  const { path } = testRepository({ 'plugin.json': '{\n  "name": "oven",\n}\n' })
  expect(readPlugin(path, 'oven', 'user').diagnostics).toMatchObject([
    {
      code: 'manifest-unreadable',
      message: expect.stringMatching(/^plugin\.json .*property name.* line 3$/),
    },
  ])
})

it('removes the remains of an interrupted installation, and nothing else', async () => {
  const plugins = join(host().dataDir, 'plugins')
  const copy = join(plugins, '.install-0b7c1f52-6d0e-4c43-9a55-0d8a3a0c1c11')
  // Only the first folder has exactly the name of an unfinished copy. The one with `.former` and
  // the ordinary plugin folder must survive the restart.
  for (const folder of [copy, `${copy}.former`, join(plugins, 'own')]) mkdirSync(folder, { recursive: true })
  await host().restart()
  // Polls because the removal may still be running when the restart returns.
  await expect.poll(() => existsSync(copy)).toBe(false)
  expect(existsSync(`${copy}.former`) && existsSync(join(plugins, 'own'))).toBe(true)
  rmSync(plugins, { recursive: true })
})
