import type { PageInput } from '../../contracts/shell/pageView.ts'
import { commandLetter } from '../../contracts/helpers/commandLetter.ts'
import { holdsCommandKey } from '../panel/browserShortcut.ts'
import { isComposingKey } from '../../frame/util/isComposing.ts'

type Modifiers = Pick<KeyboardEvent, 'altKey' | 'ctrlKey' | 'metaKey' | 'shiftKey'>

export const modifierBits = ({ altKey, ctrlKey, metaKey, shiftKey }: Modifiers): number =>
  (altKey ? 1 : 0) + (ctrlKey ? 2 : 0) + (metaKey ? 4 : 0) + (shiftKey ? 8 : 0)

type KeyPress = Extract<PageInput, { kind: 'key' }>

/** Reads one key after the other. None: the field of this window takes it, and what stands there then is sent as text. */
export function createKeyReader(): (event: KeyboardEvent) => KeyPress | undefined {
  let isAccented = false
  return (event) => {
    const { type, key, ctrlKey, metaKey } = event
    if (type !== 'keydown' || MODIFIERS.has(key)) return keyInput(event)
    // Windows names the letter after a dead key as if it had no accent. Only the field gets the right one.
    const isFields = isAccented && isCharacter(key) && !ctrlKey && !metaKey
    isAccented = key === 'Dead'
    return isFields ? undefined : keyInput(event)
  }
}

const MODIFIERS = new Set(['Shift', 'Control', 'Alt', 'AltGraph', 'Meta', 'CapsLock'])

/** A key that is part of a composition, or stands for the clipboard, does its work in the field of this window. */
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

/** Other keys have names of several letters. */
export const isCharacter = (key: string): boolean => /^.$/su.test(key)
