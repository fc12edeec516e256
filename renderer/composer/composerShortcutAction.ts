import { type KeybindingEntry, keybindingChordForPlatform } from '../contracts/settings/keybindings.ts'
import { isPassingByTab } from '../frame/util/keyboardUse.ts'
import {
  type ChordEvent,
  keybindingFromEvent,
  normalizeKeybinding,
  typesText,
} from '../shell/keys/keyChords.ts'
import type { ComposerAction } from './controls/runComposerControlAction.ts'

/** Each is the command `composer.<action>`. Where two share a chord, the earlier one has it. */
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
  // Who goes through the page by Tab goes on to do so.
  if (typesText(event) || (event.key === 'Tab' && isPassingByTab())) return null
  const chord = keybindingFromEvent(event, platform)
  const isPressed = (binding: KeybindingEntry) =>
    normalizeKeybinding(keybindingChordForPlatform(binding, platform) ?? '', platform) === chord
  const isBound = (action: ComposerAction) =>
    bindings.some((binding) => binding.command === `composer.${action}` && isPressed(binding))
  return COMPOSER_SHORTCUT_ACTIONS.find(isBound) ?? null
}
