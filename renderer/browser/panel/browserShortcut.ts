import { commandLetter } from '../../contracts/helpers/commandLetter.ts'
import { devicePlatform } from '../../runtime/bridge.ts'

type Keys = Pick<KeyboardEvent, 'key' | 'code' | 'ctrlKey' | 'metaKey' | 'altKey' | 'shiftKey'>

export type BrowserShortcut = 'reload' | 'hardReload' | 'find' | 'print'

/** What a key does to the browser itself. All others belong to the page. */
export function browserShortcut(event: Keys): BrowserShortcut | undefined {
  const { ctrlKey, metaKey, altKey, shiftKey } = event
  // A Mac's text fields have commands of their own with Control.
  const isCommand = (metaKey || (ctrlKey && devicePlatform() !== 'darwin')) && !altKey
  const letter = commandLetter(event)
  if (event.key === 'F5' || (isCommand && letter === 'r')) return shiftKey ? 'hardReload' : 'reload'
  if (!isCommand || shiftKey) return undefined
  return letter === 'f' ? 'find' : letter === 'p' ? 'print' : undefined
}
