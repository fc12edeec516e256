export type KeyModifier = 'shift' | 'ctrl' | 'cmd'

const ARROWS: Partial<Record<string, string>> = {
  ArrowUp: 'A',
  ArrowDown: 'B',
  ArrowRight: 'C',
  ArrowLeft: 'D',
}
const CONTROLS: Partial<Record<string, string>> = {
  Enter: '\r',
  Backspace: '\x7f',
  Tab: '\t',
  Escape: '\x1b',
}
const WEIGHTS = { shift: 1, ctrl: 4, cmd: 8 }

/**
 * Returns what a terminal receives for a key. `key` is a name as in keyboard events, or a lower-case letter.
 */
export function encodeAccessoryKey(key: string, modifiers: readonly KeyModifier[]): string {
  const arrow = ARROWS[key]
  const character = CONTROLS[key] ?? key
  const only = modifiers.length === 1 ? modifiers[0] : undefined
  if (modifiers.length === 0) return arrow ? `\x1b[${arrow}` : character
  if (only === 'ctrl' && key.length === 1) return String.fromCharCode(key.toUpperCase().charCodeAt(0) - 64)
  if (only === 'shift' && key === 'Tab') return '\x1b[Z'
  const weight = modifiers.reduce((sum, modifier) => sum + WEIGHTS[modifier], 1)
  return arrow ? `\x1b[1;${weight}${arrow}` : `\x1b[${character.charCodeAt(0)};${weight}u`
}

/** Returns what a terminal receives for a character that is typed on the phone's own keyboard. */
export function encodeTypedKey(character: string, modifiers: readonly KeyModifier[]): string {
  const only = modifiers.length === 1 ? modifiers[0] : undefined
  if (only === 'shift') return character.toUpperCase()
  if (only === 'ctrl' && character === ' ') return '\0'
  // Digits and most symbols have no control character, so type them unchanged.
  if (only === 'ctrl' && !/[@-_a-z]/.test(character)) return character
  return encodeAccessoryKey(character, modifiers)
}
