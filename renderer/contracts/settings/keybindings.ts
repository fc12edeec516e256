import * as z from 'zod'
import { isSameData } from '../helpers/isSameData.ts'
import { lazy, nonEmpty } from '../kit.ts'

/**
 * One shortcut, with keys like "Ctrl+Shift+P". `key` applies on platforms for which no other keys are set.
 */
export const KeybindingEntrySchema = lazy(() =>
  z.object({
    command: nonEmpty,
    key: nonEmpty.optional(),
    mac: nonEmpty.optional(),
    windows: nonEmpty.optional(),
    linux: nonEmpty.optional(),
    /** The condition under which the shortcut works: context names with !, &&, || and parentheses. */
    when: nonEmpty.optional(),
    args: z.unknown().optional(),
  }),
)
export type KeybindingEntry = z.infer<typeof KeybindingEntrySchema>

export const KeybindingsFileSchema = lazy(() =>
  z.object({
    version: z.literal(1).default(1),
    keybindings: z.array(KeybindingEntrySchema).default([]),
  }),
)
export type KeybindingsFile = z.infer<typeof KeybindingsFileSchema>

export const QUICK_COMPOSER_TOGGLE_COMMAND = 'quick-composer.toggle'
/** Part of the desktop shell's error message if the system rejects the quick composer's global shortcut. */
export const QUICK_COMPOSER_SHORTCUT_UNAVAILABLE = 'quick-composer-shortcut-unavailable'
export const TOGGLE_MARKDOWN_PREVIEW_COMMAND = 'editor.toggle-markdown-preview'

/** Returns the key combination for the platform. Without one, the entry has no effect there. */
export function keybindingChordForPlatform(entry: KeybindingEntry, platform: string): string | undefined {
  if (platform === 'darwin') return entry.mac ?? entry.key
  if (platform === 'win32') return entry.windows ?? entry.key
  return entry.linux ?? entry.key
}

const RENAMED_COMMANDS: Readonly<Record<string, string>> = { 'thread.search.open': 'palette.open' }

export const NO_TEXT_FOCUS_WHEN =
  '!inputFocus && !editorFocus && !terminalFocus && !composerFocus && !panelFocus && !browserFocus'

/**
 * Earlier default shortcuts. In users' files, they are replaced by the command's current default for the same
 * keys, or removed if there is none. Nobody chose them there: saving one changed shortcut also saves all
 * defaults.
 */
const FORMER_DEFAULTS = [
  bind('project.add', 'O'),
  bind('thread.new', 'N', 'hasProject'),
  bind('thread.new', 'Shift+O', 'hasProject'),
  bind('files.open', 'P', NO_TEXT_FOCUS_WHEN),
  bind('composer.cycle-permission', 'P', 'composerFocus'),
]

/** Returns the same object if the file is up to date, so that callers know whether to write it back. */
export function migrateKeybindingsFile(file: KeybindingsFile): KeybindingsFile {
  const migrated = file.keybindings.map(migrateEntry)
  return migrated.every((entry, index) => entry === file.keybindings[index])
    ? file
    : { ...file, keybindings: migrated.filter((entry) => entry !== undefined) }
}

function migrateEntry(entry: KeybindingEntry): KeybindingEntry | undefined {
  const { command, key } = entry
  if (Object.hasOwn(RENAMED_COMMANDS, command))
    return { ...entry, command: RENAMED_COMMANDS[command] ?? command }
  if (!FORMER_DEFAULTS.some((former) => isSameData(former, entry))) return entry
  return DEFAULT_KEYBINDINGS.keybindings.find((now) => now.command === command && now.key === key)
}

const NO_INPUT = '!inputFocus && !editorFocus && !terminalFocus && !composerFocus'
const LISTED_THREAD = 'hasThread && (sidebarFocus || panelFocus)'

export const MARKDOWN_PREVIEW_WHEN =
  'editorSurfaceOpen && markdownActive && (editorFocus || (!inputFocus && !terminalFocus && !composerFocus && !browserFocus))'

const PROJECT = 'hasProject'
const EDITOR = 'editorFocus'
const BROWSER = 'browserFocus'
const COMPOSER = 'composerFocus'
const THREAD = 'hasThread && !editorFocus && !terminalFocus && !browserFocus'
const TABS = 'editorFocus || terminalFocus'

/**
 * Creates a shortcut that uses Ctrl on Windows and Linux, and Command on a Mac. If macOS itself needs that
 * combination, `macModifier` replaces Command.
 */
function bind(command: string, chord: string, when?: string, macModifier = 'Meta'): KeybindingEntry {
  return { command, key: `Ctrl+${chord}`, mac: `${macModifier}+${chord}`, ...(when && { when }) }
}

export const DEFAULT_KEYBINDINGS: KeybindingsFile = {
  version: 1,
  keybindings: [
    {
      command: QUICK_COMPOSER_TOGGLE_COMMAND,
      key: 'Ctrl+Shift+Space',
      mac: 'Meta+Shift+Space',
      windows: 'Ctrl+Alt+Space',
      linux: 'Ctrl+Shift+Space',
    },
    bind('palette.open', 'Shift+P'),
    bind('palette.open', 'K'),
    bind('settings.open', ','),
    bind('find.open', 'F'),
    bind('sidebar.toggle', 'B', NO_TEXT_FOCUS_WHEN),
    bind('files.open', 'P', `${COMPOSER} || (${NO_TEXT_FOCUS_WHEN})`),
    bind('files.toggle', 'Shift+E', PROJECT),
    bind('palette.open', 'G', NO_TEXT_FOCUS_WHEN),
    bind('git.open', 'Shift+G', PROJECT),
    // This shortcut doesn't apply in a terminal, where the same keys save the text in nano, which git opens
    // for commit messages.
    bind('project.add', 'O', '!terminalFocus'),
    { command: 'terminal.toggle', key: 'Ctrl+`', when: PROJECT },
    bind('pane.close', 'W', `threadView && ${NO_TEXT_FOCUS_WHEN}`),
    bind('editor.save', 'S', EDITOR),
    { command: TOGGLE_MARKDOWN_PREVIEW_COMMAND, key: 'Ctrl+Shift+V', when: MARKDOWN_PREVIEW_WHEN },
    bind('thread.archive', 'Shift+A', LISTED_THREAD),
    bind('thread.new', 'N'),
    bind('thread.new', 'Shift+O'),
    bind('thread.new.panel', 'Alt+N', PROJECT),
    bind('browser.focus-address-bar', 'L', BROWSER),
    bind('browser.toggle', 'Shift+B', NO_TEXT_FOCUS_WHEN),
    bind('browser.tab.new', 'T', BROWSER),
    bind('thread.star', 'Alt+P', `((${LISTED_THREAD}) || draftView) && ${NO_INPUT} && !browserFocus`),
    bind('thread.rename', 'Alt+R', LISTED_THREAD),
    bind('thread.next', 'Shift+]', THREAD),
    bind('thread.next', 'PageDown', THREAD),
    bind('thread.previous', 'Shift+[', THREAD),
    bind('thread.previous', 'PageUp', THREAD),
    bind('thread.recent.next', 'Tab', THREAD, 'Ctrl'),
    bind('thread.recent.previous', 'Shift+Tab', THREAD, 'Ctrl'),
    bind('tab.next', 'Tab', TABS, 'Ctrl'),
    bind('tab.next', 'Shift+]', TABS),
    bind('tab.next', 'PageDown', TABS),
    bind('tab.previous', 'Shift+Tab', TABS, 'Ctrl'),
    bind('tab.previous', 'Shift+[', TABS),
    bind('tab.previous', 'PageUp', TABS),
    { command: 'composer.toggle-work-plan', key: 'Shift+Tab', when: COMPOSER },
    bind('composer.cycle-effort', 'T', COMPOSER),
    bind('composer.toggle-fast', 'Shift+F', COMPOSER),
    bind('composer.open-model-picker', 'M', COMPOSER),
    bind('composer.start-dictation', 'Shift+D', COMPOSER),
  ],
}
