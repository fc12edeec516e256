import { commandLetter } from '../../contracts/helpers/commandLetter.ts'
import { devicePlatform } from '../../runtime/bridge.ts'

type Keys = Pick<KeyboardEvent, 'key' | 'code' | 'ctrlKey' | 'metaKey' | 'altKey' | 'shiftKey'>

export type BrowserShortcut = 'reload' | 'hardReload' | 'find' | 'print'

/**
 * Whether the platform's command key is pressed. On a Mac, Control has other functions in text fields and
 * terminals.
 */
export const holdsCommandKey = ({ ctrlKey, metaKey }: Pick<KeyboardEvent, 'ctrlKey' | 'metaKey'>): boolean =>
  metaKey || (ctrlKey && devicePlatform() !== 'darwin')

/** Returns the browser command of a key. All other keys are sent to the page. */
export function browserShortcut(event: Keys): BrowserShortcut | undefined {
  const { altKey, shiftKey } = event
  const isCommand = holdsCommandKey(event) && !altKey
  const letter = commandLetter(event)
  if (event.key === 'F5' || (isCommand && letter === 'r')) return shiftKey ? 'hardReload' : 'reload'
  if (!isCommand || shiftKey) return undefined
  return letter === 'f' ? 'find' : letter === 'p' ? 'print' : undefined
}
