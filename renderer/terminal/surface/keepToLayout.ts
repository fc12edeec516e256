import type { Terminal } from '@xterm/xterm'

/**
 * Programs may ask for keys in newer forms, as every Windows console does. The widget works these out by a key's place on an
 * American keyboard. What the user's own layout decides on therefore goes in the old form, which is understood as well: dead
 * keys, text, and chords such as Control+C on a Russian keyboard.
 */
export function keepToLayout(widget: Terminal, event: KeyboardEvent): void {
  const { key, code, ctrlKey, altKey, metaKey, shiftKey } = event
  const forms = widget.options.vtExtensions!
  const isDead = key === 'Dead'
  // Shift alone would count as the key that a dead one waits for.
  const isText = key === 'Shift' || (key.length === 1 && !ctrlKey && !altKey && !metaKey)
  const isChord = (ctrlKey || altKey) && !metaKey && !shiftKey && /^\p{L}$/u.test(key)
  const isForeign = isChord && !/[a-z]/i.test(key)
  const isMoved = isChord && code !== `Key${key.toUpperCase()}`
  forms.kittyKeyboard = !isDead && !isForeign
  forms.win32InputMode = !isDead && !isText && !isMoved
  // Programs ask for these forms between the keys, which the widget hears only while it has them.
  queueMicrotask(() => (forms.kittyKeyboard = forms.win32InputMode = true))
}
