import type { PageInput } from '../../contracts/shell/pageView.ts'
import { commandLetter } from '../../contracts/helpers/commandLetter.ts'
import { holdsCommandKey } from '../panel/browserShortcut.ts'
import { isComposingKey } from '../../frame/util/isComposing.ts'

type Modifiers = Pick<KeyboardEvent, 'altKey' | 'ctrlKey' | 'metaKey' | 'shiftKey'>

export const modifierBits = ({ altKey, ctrlKey, metaKey, shiftKey }: Modifiers): number =>
  (altKey ? 1 : 0) + (ctrlKey ? 2 : 0) + (metaKey ? 4 : 0) + (shiftKey ? 8 : 0)

type KeyPress = Extract<PageInput, { kind: 'key' }>

/**
 * Creates a function that converts key events for the page. It returns undefined if the hidden field must
 * handle the key; the resulting text is sent to the page then.
 */
export function createKeyReader(): (event: KeyboardEvent) => KeyPress | undefined {
  let isAccented = false
  return (event) => {
    const { type, key, ctrlKey, metaKey } = event
    if (type !== 'keydown' || MODIFIERS.has(key)) return keyInput(event)
    // On Windows, the event after a dead key contains the letter without its accent. Only the field receives
    // the accented letter.
    const isFields = isAccented && isCharacter(key) && !ctrlKey && !metaKey
    isAccented = key === 'Dead'
    return isFields ? undefined : keyInput(event)
  }
}

const MODIFIERS = new Set(['Shift', 'Control', 'Alt', 'AltGraph', 'Meta', 'CapsLock'])

/**
 * Returns undefined for keys that belong to a composition or paste from the clipboard. The hidden field
 * handles these.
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
