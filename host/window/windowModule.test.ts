/*
 * Tests the window procedures against one test host, whose data folder also plays the part of a
 * project folder. `call` invokes a procedure as a desktop window would, while `host.client` acts
 * as another client that goes through the HTTP routes. The host and its files are created once and
 * shared, so settings that an earlier test has saved are still there for a later one.
 */
import { mkdirSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { DEFAULT_KEYBINDINGS } from '../../renderer/contracts/settings/keybindings.ts'
import { pickSettings } from '../../renderer/contracts/settings/settingsSync.ts'
import { startTestHost, type TestHost } from '../testing/startTestHost.ts'

let host: TestHost
const file = (name: string) => join(host.dataDir, name)
const call = (name: string, payload: unknown = {}) => host.callAsWindow(name, payload)

beforeAll(async () => {
  host = await startTestHost()
  mkdirSync(file('public'))
  writeFileSync(file('public/favicon.png'), 'image')
  writeFileSync(file('secret.txt'), 'secret')
  // The link's name passes for an image, but `realpath` turns it into `secret.txt` before the
  // media type is checked.
  symlinkSync(file('secret.txt'), file('disguised.png'))
})
afterAll(() => host.stop())

it("keeps a window's state across a restart, and hides it from paired clients", async () => {
  // The value contains a real NUL character, which must survive both storing and the restart.
  await call('dbSetState', { key: 'view', value: '{"a":"\0"}' })
  await host.restart()
  expect(await call('dbGetState', 'view')).toBe('{"a":"\0"}')
  // The key becomes `window-state:id`, so a value that the host keeps under plain `id` can't be
  // read this way.
  expect(await call('dbGetState', 'id')).toBeNull()
  await expect(
    host.client.post('/api/git/call', { procedure: 'dbGetState', payload: 'view' }),
  ).rejects.toThrow()
})

it('masks a secret in the settings that windows read, and keeps it when they write them back', async () => {
  await call('setAgentSecretSetting', { agentKind: 'a', key: 'sdkApiKey', value: 'hush' })
  const read = (await call('getSharedSettings')) as object
  expect(JSON.stringify(read)).not.toContain('hush')
  await call('setSharedSettings', { ...read, themeMode: 'light' })
  expect(await call('getSharedSettings')).toMatchObject({ themeMode: 'light' })
  expect(host.settings().agentSettings.a).toEqual({ sdkApiKey: '***********' })
})

it('keeps the settings that another client has changed in the meantime', async () => {
  await call('setSharedSettings', { scrollSpeed: 7 })
  await host.client.post('/api/settings', { prMergeMethod: 'rebase' })
  await call('setSharedSettings', { locale: 'de' })
  expect(host.settings()).toMatchObject({ scrollSpeed: 7, prMergeMethod: 'rebase', locale: 'de' })
})

it('merges simultaneous changes of two windows to the same group or list of settings', async () => {
  // Both writers send the same starting values, so the second one is out of date when it arrives.
  // Comparing with them shows what each has changed. Otherwise the client's full copy of `usage`
  // would set `showInSidebar` back.
  const changedFrom = pickSettings(host.settings(), (key) => key === 'usage' || key === 'disabledAgents')
  const { usage } = host.settings()
  await call('setSharedSettings', {
    usage: { ...usage, showInSidebar: false },
    disabledAgents: ['grok'],
    changedFrom,
  })
  await host.client.post('/api/settings', {
    usage: { ...usage, autoRefresh: false },
    disabledAgents: ['pi'],
    changedFrom,
  })
  expect(host.settings()).toMatchObject({
    usage: { ...usage, showInSidebar: false, autoRefresh: false },
    disabledAgents: ['grok', 'pi'],
  })
})

it('returns the default shortcuts until the user has saved some, and reports an invalid shortcuts file', async () => {
  expect(await call('getKeybindings')).toMatchObject({ file: DEFAULT_KEYBINDINGS })
  await call('setKeybindings', { keybindings: [{ command: 'thread.search.open', key: 'Ctrl+K' }] })
  // A command saved as `thread.search.open` is returned as `palette.open`, so callers must not
  // expect to read back exactly what they wrote.
  expect(await call('getKeybindings')).toMatchObject({ file: { keybindings: [{ command: 'palette.open' }] } })
  // Editors on Windows write a byte order mark at the start.
  writeFileSync(file('keybindings.json'), '\uFEFF{"version":1,"keybindings":[]}')
  expect(await call('getKeybindings')).toMatchObject({ file: { keybindings: [] } })
  // Broken JSON must end in an error, not in the default shortcuts, which apply while nothing has
  // been saved.
  writeFileSync(file('keybindings.json'), '{')
  await expect(call('getKeybindings')).rejects.toMatchObject({ code: 'invalid_keybindings' })
})

it('finds and reads the icon of a project', async () => {
  const icon = await call('detectProjectIcon', { projectLocation: { kind: 'posix', path: host.dataDir } })
  // The detected path is relative to the project, here `public/favicon.png`, so `file` has to make
  // it absolute before it goes into the URL.
  const bytes = await call('readLocalImageFile', { url: `quorvane-local://local${file(icon as string)}` })
  expect(new TextDecoder().decode(bytes as Uint8Array)).toBe('image')
})

// The payloads are functions because this table is built before `beforeAll` has assigned `host`.
it.each([
  [
    'readLocalImageFile',
    () => ({ url: `quorvane-local://local${file('disguised.png')}` }),
    'unsupported_media_type',
  ],
  ['readLocalImageFile', () => ({ url: 'file://elsewhere/share/a.png' }), 'invalid_path'],
  ['readClientDraftFile', () => ({ url: `file://${file('public')}` }), 'invalid_path'],
  ['createProjectDirectory', () => ({ parent: host.dataDir, name: '../out', kind: 'posix' }), 'invalid_name'],
  ['createProjectDirectory', () => ({ parent: host.dataDir, name: 'public', kind: 'posix' }), 'EEXIST'],
])('%s refuses an unsuitable file, path or name with the error $2', async (name, payload, code) => {
  await expect(call(name, payload())).rejects.toMatchObject({ code })
})
