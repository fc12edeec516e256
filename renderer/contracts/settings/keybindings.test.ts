/*
 * Checks which keys each platform gets from the default shortcuts, and how stored shortcuts are
 * migrated. The migration tests pass small files through migrateKeybindingsFile and compare the
 * entries that are left. Two of them feed the result in again and expect the very same object,
 * since callers use identity to decide whether to write the file back.
 */
import { expect, it } from 'vitest'
import {
  DEFAULT_KEYBINDINGS,
  keybindingChordForPlatform,
  KeybindingsFileSchema,
  migrateKeybindingsFile,
} from './keybindings.ts'

it.each([
  ['quick-composer.toggle', 'Meta+Shift+Space', 'Ctrl+Alt+Space', 'Ctrl+Shift+Space'],
  ['terminal.toggle', 'Ctrl+`', 'Ctrl+`', 'Ctrl+`'],
  ['thread.recent.previous', 'Ctrl+Shift+Tab', 'Ctrl+Shift+Tab', 'Ctrl+Shift+Tab'],
])('has the right default shortcut of %s for each platform', (command, mac, windows, linux) => {
  const entry = DEFAULT_KEYBINDINGS.keybindings.find((binding) => binding.command === command)!
  // Platform ids other than darwin and win32 get the Linux keys, so freebsd exercises that
  // fallback.
  expect(['darwin', 'win32', 'freebsd'].map((id) => keybindingChordForPlatform(entry, id))).toEqual([
    mac,
    windows,
    linux,
  ])
})

it('updates old default shortcuts, but keeps those that the user chose', () => {
  const chosen = { command: 'project.add', key: 'Ctrl+O' }
  // Only the mac keys set this apart from the chosen entry. An entry is replaced only if it equals
  // a former default in full.
  const former = { ...chosen, mac: 'Meta+O' }
  const [now] = DEFAULT_KEYBINDINGS.keybindings.filter(({ command }) => command === 'project.add')
  const migrated = migrateKeybindingsFile({ version: 1, keybindings: [chosen, former] })
  expect(migrated.keybindings).toEqual([chosen, now])
  expect(migrateKeybindingsFile(migrated)).toBe(migrated)
})

it('removes a former default shortcut unless the user chose it', () => {
  const former = { command: 'composer.cycle-permission', key: 'Ctrl+P', mac: 'Meta+P', when: 'composerFocus' }
  const { mac: _mac, ...chosen } = former
  // No current default has this command, so the lookup finds nothing and the entry is filtered
  // out.
  const migrated = migrateKeybindingsFile({ version: 1, keybindings: [former, chosen] })
  expect(migrated.keybindings).toEqual([chosen])
})

it('renames old commands, and returns an up-to-date file unchanged', () => {
  const file = KeybindingsFileSchema.parse({
    keybindings: [{ command: 'thread.search.open', key: 'F1', when: 'hasThread' }, { command: 'find.open' }],
  })
  const migrated = migrateKeybindingsFile(file)
  expect(migrated.keybindings).toEqual([
    { command: 'palette.open', key: 'F1', when: 'hasThread' },
    { command: 'find.open' },
  ])
  expect(migrateKeybindingsFile(migrated)).toBe(migrated)
})
