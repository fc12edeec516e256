import type { PageInput } from '../../renderer/contracts/shell/pageView.ts'
import type { BrowserInput } from '../../renderer/contracts/wire/frames.ts'
import { commandLetter } from '../../renderer/contracts/helpers/commandLetter.ts'
import type { LivePage } from './livePage.ts'
import { PASTE_PICTURE, READ_SELECTION } from './pageClipboard.ts'

type KeyPress = Extract<PageInput, { kind: 'key' }>
type Page = Pick<LivePage, 'target' | 'stream' | 'drag' | 'call' | 'noteUse'>

/**
 * Sends input from a desktop window, which has a full mouse and keyboard. With `hasMacKeys`, Control and
 * Command are different keys.
 */
export async function sendPageInput(
  { target: page, stream, drag, call, noteUse }: Page,
  input: PageInput,
  hasMacKeys = false,
): Promise<void> {
  if (input.kind === 'key' || (input.kind === 'mouse' && input.action !== 'moved')) noteUse()
  // The browser takes positions in the pixels of its pictures, but wheel distances in those of the page.
  const drawn = (place: number) => place * stream.density
  switch (input.kind) {
    case 'mouse': {
      const { button, buttons, clicks, modifiers } = input
      const type = { pressed: 'mousePressed', released: 'mouseReleased', moved: 'mouseMoved' }[input.action]
      const [x, y] = [drawn(input.x), drawn(input.y)]
      if (drag.follow({ ...input, x, y })) return
      const ending = drag.ended()
      if (ending) await ending
      await page.send('Input.dispatchMouseEvent', {
        type,
        x,
        y,
        button,
        buttons,
        clickCount: clicks,
        modifiers,
      })
      return
    }
    case 'wheel': {
      const { deltaX, deltaY, modifiers } = input
      const [x, y] = [drawn(input.x), drawn(input.y)]
      await page.send('Input.dispatchMouseEvent', { type: 'mouseWheel', x, y, deltaX, deltaY, modifiers })
      return
    }
    case 'key': {
      const { action, key, code, keyCode, text, isRepeat, modifiers } = input
      await page.send('Input.dispatchKeyEvent', {
        // `rawKeyDown` is for keys that type no text.
        type: action === 'up' ? 'keyUp' : text === undefined ? 'rawKeyDown' : 'keyDown',
        key,
        code,
        text,
        modifiers,
        windowsVirtualKeyCode: keyCode,
        autoRepeat: isRepeat,
        commands: editingCommands(input, hasMacKeys),
      })
      return
    }
    case 'text':
      await page.send('Input.insertText', { text: input.text })
      return
    case 'picture':
      await call(PASTE_PICTURE, input.data, input.type)
  }
}

/** On a Mac, Command and an arrow key move the caret to the start or end of the line or the text. */
const END_COMMANDS: Readonly<Record<string, string>> = {
  ArrowLeft: 'moveToLeftEndOfLine',
  ArrowRight: 'moveToRightEndOfLine',
  ArrowUp: 'moveToBeginningOfDocument',
  ArrowDown: 'moveToEndOfDocument',
}

const CONTROL = 2

/** What Control and a letter do in every text field on a Mac. */
const MAC_CONTROL_COMMANDS: Readonly<Record<string, string>> = {
  a: 'moveToBeginningOfParagraph',
  e: 'moveToEndOfParagraph',
  b: 'moveBackward',
  f: 'moveForward',
  p: 'moveUp',
  n: 'moveDown',
  h: 'deleteBackward',
  d: 'deleteForward',
  k: 'deleteToEndOfParagraph',
}

/**
 * Returns the editing commands for a key combination. Usually the operating system provides them, but not to
 * a browser without windows.
 */
function editingCommands(input: KeyPress, hasMacKeys: boolean): string[] {
  const { action, key, modifiers } = input
  if (action === 'up' || (modifiers & 6) === 0) return []
  if (hasMacKeys && modifiers === CONTROL) {
    const command = MAC_CONTROL_COMMANDS[commandLetter(input)]
    return command ? [command] : []
  }
  const isShifted = (modifiers & 8) > 0
  if (modifiers & 4) {
    const end = END_COMMANDS[key]
    if (end) return [isShifted ? `${end}AndModifySelection` : end]
    if (key === 'Backspace') return ['deleteToBeginningOfLine']
  }
  const command = { a: 'selectAll', z: isShifted ? 'redo' : 'undo', y: 'redo', x: 'cut' }[
    commandLetter(input)
  ]
  return command ? [command] : []
}

const NAMED_KEYS = {
  enter: { key: 'Enter', keyCode: 13, text: '\r' },
  backspace: { key: 'Backspace', keyCode: 8 },
  tab: { key: 'Tab', keyCode: 9 },
  escape: { key: 'Escape', keyCode: 27 },
  'arrow-up': { key: 'ArrowUp', keyCode: 38 },
  'arrow-down': { key: 'ArrowDown', keyCode: 40 },
  'arrow-left': { key: 'ArrowLeft', keyCode: 37 },
  'arrow-right': { key: 'ArrowRight', keyCode: 39 },
  delete: { key: 'Delete', keyCode: 46 },
  home: { key: 'Home', keyCode: 36 },
  end: { key: 'End', keyCode: 35 },
  'page-up': { key: 'PageUp', keyCode: 33 },
  'page-down': { key: 'PageDown', keyCode: 34 },
}

const EDIT_LETTERS = { 'select-all': 'a', copy: 'c', cut: 'x', undo: 'z', redo: 'y' }

/**
 * A single character that a keyboard types. Other scripts come from input methods, which insert whole texts.
 */
const TYPED = /^[ -~\p{Script=Latin}\p{Script=Greek}\p{Script=Cyrillic}]$/u

function characterKey(text: string): Pick<KeyPress, 'key' | 'code' | 'keyCode' | 'text'> {
  const code = codeOf(text)
  return { key: text, code, keyCode: code ? text.toUpperCase().charCodeAt(0) : 0, text }
}

/**
 * Returns the key that types a letter from A to Z, a digit or a space. Returns an empty string for all other
 * characters, because their keys differ between keyboards.
 */
function codeOf(text: string): string {
  if (text === ' ') return 'Space'
  if (/^\d$/.test(text)) return `Digit${text}`
  return /^[a-z]$/i.test(text) ? `Key${text.toUpperCase()}` : ''
}

/** Sends input from a remote client, which reports gestures instead of mouse events. */
export async function sendMirrorInput(
  page: Page,
  input: Exclude<BrowserInput, { kind: 'answer' }>,
  onCopied: (text: string) => void,
): Promise<void> {
  switch (input.kind) {
    case 'tap': {
      const { x, y, clicks = 1 } = input
      const mouse = { kind: 'mouse', x, y, button: 'left', clicks, modifiers: 0 } as const
      return sendInOrder([
        { ...mouse, action: 'moved', button: 'none', buttons: 0 },
        { ...mouse, action: 'pressed', buttons: 1 },
        { ...mouse, action: 'released', buttons: 0 },
      ])
    }
    case 'scroll':
      return sendPageInput(page, { ...input, kind: 'wheel', modifiers: 0 })
    case 'insert-text': {
      const { text } = input
      // Send single characters as key events, which date fields and pages that listen to keys need.
      return TYPED.test(text) ? press(characterKey(text)) : sendPageInput(page, { kind: 'text', text })
    }
    case 'key': {
      const named = NAMED_KEYS[input.key]
      return press({ ...named, code: named.key })
    }
    case 'edit': {
      if (input.action === 'copy' || input.action === 'cut') {
        const text = await page.call<string>(READ_SELECTION)
        if (text) onCopied(text)
        if (input.action === 'copy') return
      }
      const { text: _text, ...letter } = characterKey(EDIT_LETTERS[input.action])
      return press(letter, CONTROL)
    }
  }

  function press(key: Pick<KeyPress, 'key' | 'code' | 'keyCode' | 'text'>, modifiers = 0) {
    const { text: _text, ...released } = key
    const rest = { kind: 'key', isRepeat: false, modifiers } as const
    return sendInOrder([
      { ...rest, ...key, action: 'down' },
      { ...rest, ...released, action: 'up' },
    ])
  }

  /**
   * Sends all input at once, without waiting for the answers in between. Otherwise, the user's next input
   * could arrive before the rest of this one.
   */
  async function sendInOrder(inputs: PageInput[]) {
    await Promise.all(inputs.map((each) => sendPageInput(page, each)))
  }
}
