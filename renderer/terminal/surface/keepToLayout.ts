import type { Terminal } from '@xterm/xterm'

/**
 * Programs can request keys in newer formats, as every Windows console does. In these formats, the widget
 * assumes an American keyboard. So this selects the old format, which programs also support, for keys that
 * depend on the user's layout: dead keys, text, and combinations such as Control+C on a Russian keyboard.
 */
export function keepToLayout(widget: Terminal, event: KeyboardEvent): void {
  const { key, code, ctrlKey, altKey, metaKey, shiftKey } = event
  const forms = widget.options.vtExtensions!
  const isDead = key === 'Dead'
  // Send Shift in the old format, too. In a newer format, the widget would treat Shift as the key that
  // follows a dead key.
  const isText = key === 'Shift' || (key.length === 1 && !ctrlKey && !altKey && !metaKey)
  const isChord = (ctrlKey || altKey) && !metaKey && !shiftKey && /^\p{L}$/u.test(key)
  const isForeign = isChord && !/[a-z]/i.test(key)
  const isMoved = isChord && code !== `Key${key.toUpperCase()}`
  forms.kittyKeyboard = !isDead && !isForeign
  forms.win32InputMode = !isDead && !isText && !isMoved
  // Enable both newer key formats again after this key press. While they are disabled, the widget ignores
  // programs that request them.
  queueMicrotask(() => (forms.kittyKeyboard = forms.win32InputMode = true))
}
