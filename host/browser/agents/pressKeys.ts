/*
 * Translates the written name of a key or chord into the pair of input events, down and up, that a
 * keyboard would cause. The names before the last are combined into a bit mask of modifiers, and
 * the last is looked up as the key itself. Unknown names throw before any event is returned, so a
 * chord is never half pressed.
 */
import type { PageInput } from '../../../renderer/contracts/shell/pageView.ts'

type Key = Pick<Extract<PageInput, { kind: 'key' }>, 'key' | 'code' | 'keyCode' | 'text'>

/**
 * Each modifier has its own bit, so they can be combined with `|`: Control+Shift is 2 | 8 = 10.
 */
const MODIFIERS: Readonly<Record<string, number>> = { alt: 1, control: 2, ctrl: 2, meta: 4, cmd: 4, shift: 8 }

const NAMED: Readonly<Record<string, [keyCode: number, text?: string]>> = {
  Enter: [13, '\r'],
  Tab: [9],
  Escape: [27],
  Backspace: [8],
  Delete: [46],
  Home: [36],
  End: [35],
  PageUp: [33],
  PageDown: [34],
  ArrowLeft: [37],
  ArrowUp: [38],
  ArrowRight: [39],
  ArrowDown: [40],
  ...Object.fromEntries(Array.from({ length: 12 }, (_, index) => [`F${index + 1}`, [112 + index]])),
}

function findKey(name: string): Key {
  if (name === ' ' || name === 'Space') return { key: ' ', code: 'Space', keyCode: 32, text: ' ' }
  // Case is ignored, but the events carry the listed spelling, so `enter` is sent as `Enter`.
  const known = Object.keys(NAMED).find((key) => key.toLowerCase() === name.toLowerCase())
  if (known) {
    const [keyCode, text] = NAMED[known]!
    return { key: known, code: known, keyCode, ...(text && { text }) }
  }
  if (name.length !== 1) throw new Error(`There is no key "${name}". Try Enter, ArrowDown or Control+A.`)
  const upper = name.toUpperCase()
  // `a` gives `KeyA` with 65, and `5` gives `Digit5` with 53. Other characters, such as `/`, get
  // no code and 0, but still type through their text.
  const code = /[A-Z]/.test(upper) ? `Key${upper}` : /\d/.test(upper) ? `Digit${upper}` : ''
  return { key: name, code, keyCode: code ? upper.charCodeAt(0) : 0, text: name }
}

/** Returns the key events of a chord such as `Control+Shift+K`, or of one character. */
export function keyStrokes(chord: string): PageInput[] {
  // Splits at a plus only if something follows it, so `Control++` becomes Control and `+`. A lone
  // `+` isn't split.
  const names = chord.length > 1 ? chord.split(/\+(?=.)/) : [chord]
  const modifiers = names.slice(0, -1).reduce((sum, name) => {
    const bit = MODIFIERS[name.toLowerCase()]
    if (!bit) throw new Error(`"${name}" is no key to hold. There are Alt, Control, Meta and Shift.`)
    return sum | bit
  }, 0)
  const { text, ...key } = findKey(names.at(-1)!)
  // A chord such as Control+A must not also type its letter into the page.
  const typed = text !== undefined && (modifiers & 7) === 0 ? { text } : {}
  // The mask 7 covers Alt, Control and Meta but not Shift, so Shift+A still types `A`. Only the
  // down event carries text, or the letter would come twice.
  const stroke = { kind: 'key', ...key, modifiers, isRepeat: false } as const
  return [
    { ...stroke, ...typed, action: 'down' },
    { ...stroke, action: 'up' },
  ]
}
