import { type KeybindingEntry, keybindingChordForPlatform } from '../contracts/settings/keybindings.ts'
import { isPassingByTab } from '../frame/util/keyboardUse.ts'
import {
  type ChordEvent,
  keybindingFromEvent,
  normalizeKeybinding,
  typesText,
} from '../shell/keys/keyChords.ts'
import type { ComposerAction } from './controls/runComposerControlAction.ts'

/**
 * The actions with a keyboard shortcut. Each is the command `composer.<action>`. If two have the same
 * shortcut, the first one wins.
 */
export const COMPOSER_SHORTCUT_ACTIONS: readonly ComposerAction[] = [
  'toggle-work-plan',
  'cycle-effort',
  'toggle-fast',
  'cycle-permission',
  'open-model-picker',
  'start-dictation',
]

export function composerShortcutAction(
  event: ChordEvent,
  bindings: readonly KeybindingEntry[],
  platform: string,
): ComposerAction | null {
  // If the user is moving the focus through the page with Tab, don't use Tab as a shortcut.
  if (typesText(event) || (event.key === 'Tab' && isPassingByTab())) return null
  const chord = keybindingFromEvent(event, platform)
  const isPressed = (binding: KeybindingEntry) =>
    normalizeKeybinding(keybindingChordForPlatform(binding, platform) ?? '', platform) === chord
  const isBound = (action: ComposerAction) =>
    bindings.some((binding) => binding.command === `composer.${action}` && isPressed(binding))
  return COMPOSER_SHORTCUT_ACTIONS.find(isBound) ?? null
}
