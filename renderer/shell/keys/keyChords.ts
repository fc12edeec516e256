import { type KeybindingEntry, keybindingChordForPlatform } from '../../contracts/settings/keybindings.ts'

/*
 * Written key combinations and pressed keys are normalized to the same form, "ctrl+shift+p", so that they can
 * be compared as strings.
 */

const MODIFIERS = ['ctrl', 'meta', 'alt', 'shift']
const SHIFTED = '~!@#$%^&*()_+{}|:"<>?'
const UNSHIFTED = "`1234567890-=[]\\;',./"

const NAMES = new Map([
  ...Object.entries({
    cmd: 'meta',
    command: 'meta',
    super: 'meta',
    win: 'meta',
    control: 'ctrl',
    option: 'alt',
  }),
  ...Object.entries({ ' ': 'space', escape: 'esc' }),
  ...['up', 'down', 'left', 'right'].map((name) => [`arrow${name}`, name] as const),
  ...SHIFTED.split('').map((symbol, index) => [symbol, UNSHIFTED.charAt(index)] as const),
])

/**
 * Converts a written key combination to the form in which it is compared. Returns undefined if it names no
 * key, not even a modifier.
 */
export function normalizeKeybinding(chord: string, platform: string): string | undefined {
  const parts = chord.split('+').map((part) => normalizePart(part.trim(), platform))
  const keys = parts.filter((part) => part && !MODIFIERS.includes(part))
  return [...MODIFIERS.filter((modifier) => parts.includes(modifier)), ...keys].join('+') || undefined
}

export type ChordEvent = Pick<KeyboardEvent, 'key' | 'code' | 'ctrlKey' | 'metaKey' | 'altKey' | 'shiftKey'>

/**
 * Returns the pressed keys as text, such as "ctrl+k". Returns an empty string for a modifier alone, and for
 * the events without a key that autofill sends.
 */
export function keybindingFromEvent(event: ChordEvent, platform: string): string {
  const key = event.key ? normalizePart(nameKey(event, platform), platform) : ''
  if (!key || MODIFIERS.includes(key)) return ''
  const held = [event.ctrlKey, event.metaKey, event.altKey, event.shiftKey]
  return [...MODIFIERS.filter((_name, index) => held[index]), key].join('+')
}

/** Whether the key types a character. In a text field, it must then never run a command. */
export const typesText = ({ key, ctrlKey, metaKey, altKey }: ChordEvent): boolean =>
  key.length === 1 && !ctrlKey && !metaKey && !altKey

const PLACES: Readonly<Record<string, string>> = {
  Backquote: '`',
  Minus: '-',
  Equal: '=',
  BracketLeft: '[',
  BracketRight: ']',
  Backslash: '\\',
  Semicolon: ';',
  Quote: "'",
  Comma: ',',
  Period: '.',
  Slash: '/',
}

/**
 * Returns the typed character, which depends on the keyboard's layout. If that is a letter of another
 * alphabet, or a special character from the Option key, no shortcut can contain it. Then the key's position
 * decides.
 */
function nameKey(event: ChordEvent, platform: string): string {
  const { key, code, ctrlKey, metaKey, altKey } = event
  const isCommand = ctrlKey || metaKey || (altKey && platform !== 'darwin')
  const isForeign =
    key === 'Dead' || (/^[^\p{ASCII}]$/u.test(key) && (altKey || !/\p{Script=Latin}/u.test(key)))
  if (!isCommand || !isForeign) return key
  return PLACES[code] ?? /^(?:Key|Digit)(.)$/.exec(code)?.[1] ?? key
}

function normalizePart(part: string, platform: string): string {
  const name = part.toLowerCase()
  if (name === 'mod') return platform === 'darwin' ? 'meta' : 'ctrl'
  return NAMES.get(name) ?? name
}

const MAC_SIGNS = ['⌃', '⌘', '⌥', '⇧']

export function formatKeybinding(chord: string, platform: string): string {
  const parts = normalizeKeybinding(chord, platform)?.split('+')
  const isMac = platform === 'darwin'
  const shown = (part: string) =>
    (isMac && MAC_SIGNS[MODIFIERS.indexOf(part)]) ||
    part.replace(/^.|(?<=^page)./g, (letter) => letter.toUpperCase())
  return parts?.map(shown).join(isMac ? '' : '+') ?? chord
}

export function keybindingLabelForCommand(
  command: string,
  bindings: readonly KeybindingEntry[],
  platform: string,
): string {
  const binding = bindings.find((each) => each.command === command)
  return formatKeybinding((binding && keybindingChordForPlatform(binding, platform)) ?? '', platform)
}
