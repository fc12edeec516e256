/*
 * Tests the small rules that tidy, merge or look up settings: custom themes, search exclusions,
 * sleep conditions, list order, MCP servers and plugins. Each test passes plain data to functions
 * and compares what they return, so the tests share no changing state and can run in any order.
 * Where several rules meet, one input is built to trigger them together.
 */
import { expect, it } from 'vitest'
import { parseCustomThemeFile, sanitizeCustomThemes, serializeCustomThemeFile } from './customTheme.ts'
import {
  findInstalledPlugin,
  isPluginSkillEnabled,
  withPluginEnabled,
  withPluginInstalled,
  withPluginSkillEnabled,
} from './installedPlugins.ts'
import { normalizePreventSleepWhen } from './preventSleepConditions.ts'
import { reorderVisibleSubset } from './reorderVisibleSubset.ts'
import { resolveLaunchMcpServers } from './resolveLaunchMcpServers.ts'
import { buildSearchConfig } from './searchConfig.ts'
import { McpServerConfigSchema } from '../records/extensions/mcpServer.ts'

/**
 * `#ABC` is the only color in upper case, so that a test can find and damage it in the exported
 * text.
 */
const palette = { bg: '#ABC', surface: '#000', fg: '#fff', accent: '#00f', accentFg: '#fff', border: '#333' }
const theme = { version: 1 as const, label: 'Night', light: palette, dark: palette }

it('reads exported theme files, and rejects invalid ones', () => {
  // The id goes in but isn't expected back: a theme that is read from a file has none.
  const text = serializeCustomThemeFile({ ...theme, id: 'custom:x' } as typeof theme)
  expect(parseCustomThemeFile(text)).toEqual(theme)
  // Trailing spaces leave the JSON valid, so its length of 32769 characters, one more than 32768,
  // must be the reason for the rejection.
  expect(parseCustomThemeFile(text.padEnd(32769))).toBeNull()
  // `replace` changes only the first match, so a single color with five digits is enough to reject
  // the file.
  expect(parseCustomThemeFile(text.replace('#ABC', '#ABCDE'))).toBeNull()
  expect(parseCustomThemeFile('{')).toBeNull()
})

it('reads only the first 100 themes, and removes duplicate ids', () => {
  // Ids repeat after 99 themes. The theme at index 99 gets `custom:0` again, so the first 100
  // themes have 99 different ids.
  const themes = Array.from({ length: 120 }, (_, index) => ({ ...theme, id: `custom:${index % 99}` }))
  expect(sanitizeCustomThemes(themes)).toHaveLength(99)
})

it('lets a project override which folders the search excludes, except .git', () => {
  // The project excludes `dist` again after the user had allowed it, and allows `build`, which the
  // defaults exclude. Its `.git` entry has no effect, because that pattern is locked.
  const { excludePatterns, useIgnoreFiles } = buildSearchConfig({
    globalUseIgnoreFiles: true,
    projectUseIgnoreFiles: false,
    globalExclude: { '**/dist': false, '**/tmp': true },
    projectExclude: { '**/dist': true, '**/.git': false, '**/build': false },
  })
  expect(useIgnoreFiles).toBe(false)
  // Locked patterns come first. `dist` keeps its place among the defaults although later maps
  // overwrite its value, because an object key stays where it was first inserted.
  expect(excludePatterns.slice(0, 3)).toEqual(['**/.git', '**/node_modules', '**/dist'])
  expect(excludePatterns).toContain('**/tmp')
  expect(excludePatterns).not.toContain('**/build')
})

it.each([
  [['remote-access', 'working', 'working'] as const, ['working', 'remote-access']],
  [['working', 'always'] as const, ['always']],
])('simplifies the conditions for preventing sleep %j to %j', (conditions, tidy) => {
  expect(normalizePreventSleepWhen(conditions)).toEqual(tidy)
})

// Moving `a` from 0 to 2 turns the visible `abc` into `bca`. With `h` fixed at index 1, the whole
// list becomes `bhca`.
it.each([
  [0, 2, 'bhca'],
  [2, 0, 'chab'],
])('moving a visible item of "ahbc", where h is hidden, from %i to %i gives "%s"', (from, to, order) => {
  expect(reorderVisibleSubset('ahbc'.split(''), 'abc'.split(''), from, to).join('')).toBe(order)
})

it.each([
  ['to its own position', 1, 1],
  ['from a position before the first one', -1, 1],
  ['from a position after the last visible one', 3, 0],
])('keeps the order of a list when an item is moved %s', (_name, from, to) => {
  expect(reorderVisibleSubset('ahbc'.split(''), 'abc'.split(''), from, to).join('')).toBe('ahbc')
})

it('starts agents with the enabled MCP servers, and prefers those of the project', () => {
  const server = (id: string, name: string, enabled = true) =>
    McpServerConfigSchema.parse({ id, name, enabled, transport: { type: 'stdio', command: id } })
  // Names are compared in lower case, so `d` replaces `a` and takes over its place in the map. `b`
  // is disabled and drops out, while the thread's override starts `c` although it is disabled.
  const { mcpServers } = resolveLaunchMcpServers(
    { mcpServers: [server('a', 'Docs'), server('b', 'off', false), server('c', 'wanted', false)] },
    { mcpServers: [server('d', 'docs')] },
    { c: true },
  )
  expect(mcpServers.map(({ id }) => id)).toEqual(['d', 'c'])
})

it("keeps the user's settings for a plugin when it is installed again", () => {
  const plugin = { name: 'docs', manifest: { version: '1' }, skills: [{ folder: 'read' }] }
  const installed = withPluginSkillEnabled(withPluginInstalled({}, plugin), plugin, 'read', false)
  const updated = withPluginInstalled(installed, { ...plugin, manifest: { version: '2' } })
  expect(updated.docs).toMatchObject({ version: '2', disabledSkillIds: ['read'] })
  // Compares by identity: installing the same version again must return the very same object, so
  // that callers can tell that nothing has changed.
  expect(withPluginInstalled(updated, { ...plugin, manifest: { version: '2' } })).toBe(updated)
  // Every object inherits a property called `constructor`, which must not be mistaken for an
  // installed plugin.
  expect(withPluginEnabled(updated, { name: 'constructor' }, false)).toBe(updated)

  // No skill is disabled here, so only the override that turns off the whole plugin can make the
  // skill count as disabled.
  const off = findInstalledPlugin(
    plugin,
    { docs: { ...updated.docs!, disabledSkillIds: [] } },
    { docs: false },
  )
  // If the plugin weren't found, `off` would not be false and the check would fail, so this also
  // proves that a disabled plugin is still returned.
  expect(off && isPluginSkillEnabled(plugin, off, 'read')).toBe(false)
})
