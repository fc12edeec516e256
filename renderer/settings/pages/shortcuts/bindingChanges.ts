/*
 * Computes new lists of keybindings without changing the list passed in, and compares entries by
 * the keys they mean on a platform. Recording a shortcut removes the replaced entry and appends
 * the new one, while a reset swaps all entries of a command for its defaults. The results are
 * plain lists that the caller still has to save.
 */
import { isSameData } from '../../../contracts/helpers/isSameData.ts'
import { keybindingChordForPlatform, type KeybindingEntry } from '../../../contracts/settings/keybindings.ts'
import { normalizeKeybinding } from '../../../shell/keys/keyChords.ts'
import { isDynamicCommand, type ShortcutRow } from './shortcutRows.ts'

/*
 * Changes to the list of keybindings. Entries are compared by content, because a saved list comes back as new
 * objects.
 */

type Bindings = readonly KeybindingEntry[]

export type ShortcutRecording = {
  rowId: string
  commandId: string
  when: string | undefined
  replace?: KeybindingEntry | undefined
}

export function withoutBinding(bindings: Bindings, entry: KeybindingEntry | undefined): KeybindingEntry[] {
  // If no entry matches, the index is -1 and the filter keeps the whole list. Of several equal
  // entries, only the first is removed.
  const at = bindings.findIndex((other) => isSameData(other, entry))
  return bindings.filter((_, index) => index !== at)
}

export function withRecordedChord(
  bindings: Bindings,
  { commandId, when, replace }: ShortcutRecording,
  key: string,
): KeybindingEntry[] {
  // The new entry goes to the end, even if it replaces one further up. An empty condition is left
  // out instead of being stored.
  return [...withoutBinding(bindings, replace), { command: commandId, key, ...(when && { when }) }]
}

export function withDefaultBindings(
  bindings: Bindings,
  { commandId, defaultBindings }: Pick<ShortcutRow, 'commandId' | 'defaultBindings'>,
): KeybindingEntry[] {
  return [...bindings.filter(({ command }) => command !== commandId), ...defaultBindings]
}

export function differsFromDefaults(
  { bindings, defaultBindings }: Pick<ShortcutRow, 'bindings' | 'defaultBindings'>,
  platform: string,
): boolean {
  // Sorting makes the order of the entries irrelevant, and normalized chords make "Ctrl+F" equal
  // to "ctrl+f".
  const effect = (entries: Bindings) =>
    entries.map((entry) => `${chordOf(entry, platform)} ${entry.when}`).sort()
  // A command without defaults, such as a custom one, never counts as changed.
  return defaultBindings.length > 0 && !isSameData(effect(bindings), effect(defaultBindings))
}

/**
 * Returns the name of another command that uses this key combination. Ignores the conditions under which the
 * shortcuts work.
 */
export function findConflict(
  bindings: Bindings,
  rows: readonly ShortcutRow[],
  { chord, commandId, platform }: Record<'chord' | 'commandId' | 'platform', string>,
): string | undefined {
  const titleOf = (id: string) =>
    rows.find((row) => row.commandId === id)?.title ?? (isDynamicCommand(id) ? undefined : id)
  // The chord must already be normalized, because it is compared as it is. Commands without a name
  // are skipped, so a later entry with the same keys can still be reported.
  return bindings
    .filter((entry) => entry.command !== commandId && chordOf(entry, platform) === chord)
    .map(({ command }) => titleOf(command))
    .find(Boolean)
}

const chordOf = (entry: KeybindingEntry, platform: string) =>
  normalizeKeybinding(keybindingChordForPlatform(entry, platform) ?? '', platform)
