import type { PageInput } from '../../contracts/shell/pageView.ts'
import { commandLetter } from '../../contracts/helpers/commandLetter.ts'
import { holdsCommandKey } from '../panel/browserShortcut.ts'
import { isComposingKey } from '../../frame/util/isComposing.ts'

type Modifiers = Pick<KeyboardEvent, 'altKey' | 'ctrlKey' | 'metaKey' | 'shiftKey'>

export const modifierBits = ({ altKey, ctrlKey, metaKey, shiftKey }: Modifiers): number =>
  (altKey ? 1 : 0) + (ctrlKey ? 2 : 0) + (metaKey ? 4 : 0) + (shiftKey ? 8 : 0)

type KeyPress = Extract<PageInput, { kind: 'key' }>

/**
 * Creates a function that converts key events to input for a page that the host renders. It returns undefined
 * if the browser must handle the key in a hidden text field, whose resulting text is then sent to the page.
 */
export function createKeyReader(): (event: KeyboardEvent) => KeyPress | undefined {
  let isAccented = false
  return (event) => {
    const { type, key, ctrlKey, metaKey } = event
    if (type !== 'keydown' || MODIFIERS.has(key)) return keyInput(event)
    // On Windows, the key event after a dead key contains the letter without its accent. Leave it to the
    // hidden text field, which receives the accented letter.
    const isFields = isAccented && isCharacter(key) && !ctrlKey && !metaKey
    isAccented = key === 'Dead'
    return isFields ? undefined : keyInput(event)
  }
}

const MODIFIERS = new Set(['Shift', 'Control', 'Alt', 'AltGraph', 'Meta', 'CapsLock'])

/**
 * Returns undefined for keys that compose a character or paste from the clipboard. These are left to the
 * hidden text field.
 */
function keyInput(event: KeyboardEvent): KeyPress | undefined {
  const { key, code, keyCode, repeat, type } = event
  const isCommand = event.ctrlKey || event.metaKey
  if (isComposingKey(event) || key === 'Process' || key === 'Dead' || key === 'Unidentified') return undefined
  if ((holdsCommandKey(event) && commandLetter(event) === 'v') || (event.shiftKey && key === 'Insert'))
    return undefined
  const typed = key === 'Enter' ? '\r' : isCharacter(key) ? key : undefined
  return {
    kind: 'key',
    action: type === 'keyup' ? 'up' : 'down',
    key,
    code,
    keyCode,
    isRepeat: repeat,
    modifiers: modifierBits(event),
    ...(typed !== undefined && !isCommand && type === 'keydown' && { text: typed }),
  }
}

/** Whether a key types a character. All others have names with several letters, such as "Enter". */
export const isCharacter = (key: string): boolean => /^.$/su.test(key)
