import { keybindingChordForPlatform, type KeybindingEntry } from '../../../contracts/settings/keybindings.ts'
import { msg, t } from '../../../frame/text/t.ts'
import {
  type CommandRegistryEntry,
  commandText,
  isScriptActionCommand,
  isSlashCommand,
} from '../../../shell/commands/command.ts'
import { formatKeybinding } from '../../../shell/keys/keyChords.ts'
import { APP_GROUP, FIXED_SHORTCUTS, type ShortcutSource, UNLISTED_COMMANDS } from './shortcutSources.ts'

export type ShortcutRow = {
  id: string
  title: string
  description: string
  /** The name of the section that lists the shortcut. */
  group: string
  /** Undefined if the shortcut can't be changed. */
  commandId: string | undefined
  /** The keys as shown to the user. */
  keys: string[]
  bindings: KeybindingEntry[]
  defaultBindings: KeybindingEntry[]
  /** The condition (such as "the terminal has the focus") that is stored with newly recorded shortcuts. */
  whenTemplate: string | undefined
  searchText: string
}

export type ShortcutSources = {
  commands: readonly Omit<CommandRegistryEntry, 'run'>[]
  bindings: readonly KeybindingEntry[]
  defaults: readonly KeybindingEntry[]
  platform: string
}

export function buildShortcutRows({
  commands,
  bindings,
  defaults,
  platform,
}: ShortcutSources): ShortcutRow[] {
  function toRow(source: ShortcutSource, commandId: string | undefined, own: KeybindingEntry[]): ShortcutRow {
    const defaultBindings = defaults.filter(({ command }) => command === commandId)
    const whenTemplate =
      own[0]?.when ??
      defaultBindings[0]?.when ??
      (source.id.startsWith('composer.') ? source.when : undefined)
    const chords =
      own.length > 0
        ? own.flatMap((entry) => keybindingChordForPlatform(entry, platform) ?? [])
        : (source.keys ?? [])
    const keys = chords.map((chord) => formatKeybinding(chord, platform))
    const [title = '', group = '', description = ''] = [
      source.title,
      source.group,
      source.subtitle ?? source.group,
    ].map(commandText)
    const scopes = deriveShortcutScopes(whenTemplate ?? source.when, group, source.id)
    const searchText = [title, description, group, commandId, ...keys, ...chords, ...scopes]
      .join(' ')
      .toLowerCase()
    return {
      id: source.id,
      title,
      description,
      group,
      commandId,
      keys,
      bindings: own,
      defaultBindings,
      whenTemplate,
      searchText,
    }
  }
  const known = [...commands, ...UNLISTED_COMMANDS]
  // Include the built-in commands that this window doesn't offer. Otherwise, the list would show their
  // shortcuts as custom ones.
  const knownIds = new Set([...known.map(({ id }) => id), ...defaults.map(({ command }) => command)])
  const custom = bindings.filter(({ command }) => !isDynamicCommand(command) && !knownIds.has(command))
  return [
    ...known
      .filter(({ showInShortcuts }) => showInShortcuts !== false)
      .map((source) =>
        toRow(
          source,
          source.id,
          bindings.filter(({ command }) => command === source.id),
        ),
      ),
    ...custom.map((entry) => toRow(customSource(entry), entry.command, [entry])),
    ...FIXED_SHORTCUTS.map((source) => toRow(source, undefined, [])),
  ]
    .filter((row, index, rows) => rows.findIndex(({ id }) => id === row.id) === index)
    .sort((a, b) => a.group.localeCompare(b.group) || a.title.localeCompare(b.title))
}

const customSource = ({ command, key, mac, windows, linux }: KeybindingEntry): ShortcutSource => ({
  id: `custom:${command}:${key ?? mac ?? windows ?? linux ?? ''}`,
  title: command,
  subtitle: msg('From your shortcuts file'),
  group: msg('Custom'),
})

/**
 * Whether the command belongs to a project's action or a thread's slash command. These exist only while the
 * project or thread is shown.
 */
export const isDynamicCommand = (id: string): boolean =>
  isScriptActionCommand({ id }) || isSlashCommand({ id })

const SCOPES: Record<string, RegExp> = {
  composer: /composerfocus|inputfocus/,
  panel: /panelfocus| (?:files|git)\.open$/,
  editor: /editorfocus|editoropen|\[editor]/,
  terminal: /terminalfocus|terminalopen|\[terminal]/,
  browser: /browserfocus|\[browser]/,
  project: /hasproject|\[(?:project|scripts)]/,
  thread: /threadview|hasthread|\[thread]/,
}

/**
 * Returns search terms for the parts of the app in which a shortcut works, such as the browser. Leaves out
 * those that its condition excludes.
 */
export function deriveShortcutScopes(condition = '', group: string, commandId: string): string[] {
  const text = `${condition} [${group}] ${commandId}`.toLowerCase()
  const mentioned = text.replace(/!\w+/g, '')
  const scopes = Object.keys(SCOPES).filter((scope) => SCOPES[scope]?.test(mentioned))
  return !condition || text.includes('!inputfocus') || scopes.length === 0 ? ['global', ...scopes] : scopes
}

/** Groups the rows by section: the general section first, then in the order of the rows. */
export function groupShortcutRows(
  rows: readonly ShortcutRow[],
): { id: string; label: string; rows: ShortcutRow[] }[] {
  return [...new Set([APP_GROUP, ...rows.map(({ group }) => group)])]
    .map((id) => ({
      id,
      label: id === APP_GROUP ? t('General') : id,
      rows: rows.filter(({ group }) => group === id),
    }))
    .filter((section) => section.rows.length > 0)
}
