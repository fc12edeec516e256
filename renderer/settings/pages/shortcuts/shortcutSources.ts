/*
 * Describes the shortcuts that the settings page adds to those of the command list.
 * buildShortcutRows turns the unlisted commands into rows with a command ID, which can be changed,
 * and the fixed ones into rows without one, which can't.
 */
import { QUICK_COMPOSER_TOGGLE_COMMAND } from '../../../contracts/settings/keybindings.ts'
import { msg } from '../../../frame/text/t.ts'
import { isBrowserHost } from '../../../runtime/clientRuntime.ts'
import type { CommandRegistryEntry } from '../../../shell/commands/command.ts'

export type ShortcutSource = Omit<CommandRegistryEntry, 'run'>

/**
 * Serves as an ID too: groupShortcutRows compares group names with it to put this section first
 * and label it "General".
 */
export const APP_GROUP = 'Quorvane'
const inComposer = { group: msg('Composer'), when: 'composerFocus' }

/**
 * Commands that aren't in the command list, because the composer or the desktop app handles their shortcuts
 * itself.
 */
export const UNLISTED_COMMANDS: readonly ShortcutSource[] = [
  { id: 'composer.toggle-work-plan', title: msg('Switch between work and plan'), ...inComposer },
  { id: 'composer.cycle-effort', title: msg('Next effort level'), ...inComposer },
  { id: 'composer.toggle-fast', title: msg('Toggle fast mode'), ...inComposer },
  { id: 'composer.cycle-permission', title: msg('Next permission level'), ...inComposer },
  { id: 'composer.open-model-picker', title: msg('Choose a model'), ...inComposer },
  { id: 'composer.start-dictation', title: msg('Start dictation'), ...inComposer },
  {
    id: QUICK_COMPOSER_TOGGLE_COMMAND,
    title: msg('Quick composer'),
    subtitle: msg(
      'Works in all apps while a Quorvane window is open, unless the shortcut contains both Ctrl and Alt.',
    ),
    group: APP_GROUP,
    // A getter asks for the host each time the rows are built, not once at import. A hidden
    // command still counts as known, so its binding doesn't turn up as a custom row.
    get showInShortcuts() {
      return !isBrowserHost()
    },
  },
]

export const FIXED_SHORTCUTS: readonly ShortcutSource[] = [
  { id: 'fixed:send', title: msg('Send'), keys: ['Enter'], ...inComposer },
  { id: 'fixed:new-line', title: msg('New line'), keys: ['Shift+Enter'], ...inComposer },
  { id: 'fixed:dismiss', title: msg('Close a menu or dialog'), keys: ['Escape'], group: APP_GROUP },
]
