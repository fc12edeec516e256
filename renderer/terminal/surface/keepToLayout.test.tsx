/*
 * Checks what a program receives when `keepToLayout` sees each key press before the widget encodes
 * it. Each case requests a newer key format with an escape sequence, then dispatches the key
 * presses in turn. The data that the widget emits is joined into one string and compared with the
 * expected one.
 */
import { Terminal } from '@xterm/xterm'
import { expect, it } from 'vitest'
import { keepToLayout } from './keepToLayout.ts'

type Key = { key: string; code: string; keyCode: number; ctrlKey?: boolean; shiftKey?: boolean }

const DEAD = { key: 'Dead', code: 'BracketLeft', keyCode: 221 }
const DEAD_SHIFTED = { key: 'Dead', code: 'Digit6', keyCode: 54, shiftKey: true }
const SHIFT = { key: 'Shift', code: 'ShiftLeft', keyCode: 16, shiftKey: true }
const E = { key: 'e', code: 'KeyE', keyCode: 69 }

const KITTY = '\x1b[>7u'
const WINDOWS = '\x1b[?9001h'

// The optional text beside a key is the character that the browser would type for it. For Ctrl+Z,
// the code `KeyY` doesn't match the letter, so the old format is used and `\x1a` is expected.
// Shift+Enter doesn't depend on the layout and keeps the newer format.
it.each<[string, string, [Key, typed?: string][], string]>([
  ['a dead key followed by E', WINDOWS, [[DEAD], [E, 'ê']], 'ê'],
  ['a dead key that needs Shift', KITTY, [[DEAD_SHIFTED], [E, 'ê']], 'ê'],
  [
    'a capital letter after a dead key',
    WINDOWS,
    [[DEAD], [SHIFT], [{ ...E, key: 'E', shiftKey: true }, 'Ê']],
    'Ê',
  ],
  [
    'Ctrl+Z on a German keyboard',
    WINDOWS,
    [[{ key: 'z', code: 'KeyY', keyCode: 90, ctrlKey: true }]],
    '\x1a',
  ],
  ['Ctrl+C on a Russian keyboard', KITTY, [[{ key: 'с', code: 'KeyC', keyCode: 67, ctrlKey: true }]], '\x03'],
  [
    'Ctrl+I, which differs from Tab',
    KITTY,
    [[{ key: 'i', code: 'KeyI', keyCode: 73, ctrlKey: true }]],
    '\x1b[105;5u',
  ],
  [
    'Shift+Enter',
    WINDOWS,
    [[{ key: 'Enter', code: 'Enter', keyCode: 13, shiftKey: true }]],
    '\x1b[13;28;13;1;16;1_',
  ],
])('sends $3 for %s', async (_, request, keys, expected) => {
  const pane = document.createElement('div')
  document.body.append(pane)
  const widget = new Terminal({ vtExtensions: { kittyKeyboard: true, win32InputMode: true } })
  widget.open(pane)
  widget.attachCustomKeyEventHandler((event) => {
    keepToLayout(widget, event)
    return true
  })
  // Waits until the widget has parsed the request, so that the format is active before the first
  // key.
  await new Promise<void>((done) => widget.write(request, done))
  let sent = ''
  widget.onData((data) => (sent += data))
  for (const [key, typed] of keys) {
    const options = { ...key, bubbles: true, cancelable: true }
    const isKept = widget.textarea!.dispatchEvent(new KeyboardEvent('keydown', options))
    // As in a browser, the character is typed only if nothing has handled the key press.
    if (isKept && typed)
      widget.textarea!.dispatchEvent(
        new KeyboardEvent('keypress', { ...options, keyCode: 0, charCode: typed.charCodeAt(0) }),
      )
    // Lets the microtask of `keepToLayout` enable both formats again before the next key, as
    // happens between real key presses.
    await Promise.resolve()
  }
  expect(sent).toBe(expected)
  widget.dispose()
  pane.remove()
})
