/*
 * Tests the pure functions behind the shortcuts page on one small list of keybindings for Linux.
 * The helpers build rows from that list in the same way for each test, so a test can pass a
 * changed list back in and look at the row that results. The checks cover custom rows, recording,
 * reset, conflicts and search scopes.
 */
import { expect, it } from 'vitest'
import type { KeybindingEntry } from '../../../contracts/settings/keybindings.ts'
import {
  differsFromDefaults,
  findConflict,
  withDefaultBindings,
  withRecordedChord,
} from './bindingChanges.ts'
import { buildShortcutRows, deriveShortcutScopes } from './shortcutRows.ts'

const platform = 'linux'
const find = { command: 'find.open', key: 'Ctrl+F', mac: 'Meta+F', when: '!inputFocus && hasThread' }
/**
 * The script entry comes before "mine" and has the same keys. A conflict search for Ctrl+J
 * therefore has to pass over it to reach the name "mine".
 */
const bindings = [{ command: 'script.gone.run', key: 'Ctrl+J' }, find, { command: 'mine', key: 'Ctrl+J' }]
const rowsOf = (list: KeybindingEntry[]) =>
  buildShortcutRows({
    commands: [{ id: 'find.open', title: 'Find', group: 'Quorvane' }],
    bindings: list,
    defaults: [find],
    platform,
  })
const findRow = (list: KeybindingEntry[]) => rowsOf(list).find(({ id }) => id === 'find.open')!

it('lists bindings of unknown commands as custom, except for actions of other projects', () => {
  expect(
    rowsOf(bindings)
      .filter(({ group }) => group === 'Custom')
      .map(({ title }) => title),
  ).toEqual(['mine'])
})

// The entry to replace is a copy, so a comparison by reference would leave the old Ctrl+F entry in
// the list.
it('changes a shortcut even if the shortcuts were reloaded in the meantime', () => {
  const changed = withRecordedChord(
    bindings,
    { rowId: '', commandId: 'find.open', when: find.when, replace: { ...find } },
    'alt+f',
  )
  expect(findRow(changed).bindings).toEqual([{ command: 'find.open', key: 'alt+f', when: find.when }])
  expect(differsFromDefaults(findRow(changed), platform)).toBe(true)
  expect(differsFromDefaults(findRow(withDefaultBindings(changed, findRow(changed))), platform)).toBe(false)
})

it.each([
  ['ctrl+f', 'mine', 'Find'],
  ['ctrl+j', 'find.open', 'mine'],
])('recording %s for the command "%s" conflicts with: %s', (chord, commandId, name) => {
  expect(findConflict(bindings, rowsOf(bindings), { chord, commandId, platform })).toBe(name)
})

it("finds no conflict when a command's own shortcut is recorded again", () => {
  const own = { chord: 'ctrl+f', commandId: 'find.open', platform }
  expect(findConflict(bindings, rowsOf(bindings), own)).toBeUndefined()
})

it('ignores negated conditions when it derives the scopes of a shortcut', () => {
  // The negated inputFocus adds "global" and no composer scope, the group adds "editor" and
  // hasThread adds "thread".
  expect(deriveShortcutScopes(find.when, 'Editor', 'find.open')).toEqual(['global', 'editor', 'thread'])
})
