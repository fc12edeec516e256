import { commandLetter } from '../../contracts/helpers/commandLetter.ts'
import { devicePlatform } from '../../runtime/bridge.ts'

type Keys = Pick<KeyboardEvent, 'key' | 'code' | 'ctrlKey' | 'metaKey' | 'altKey' | 'shiftKey'>

export type BrowserShortcut = 'reload' | 'hardReload' | 'find' | 'print'

/** A Mac's text fields and terminals have commands of their own with Control. */
export const holdsCommandKey = ({ ctrlKey, metaKey }: Pick<KeyboardEvent, 'ctrlKey' | 'metaKey'>): boolean =>
  metaKey || (ctrlKey && devicePlatform() !== 'darwin')

/** What a key does to the browser itself. All others belong to the page. */
export function browserShortcut(event: Keys): BrowserShortcut | undefined {
  const { altKey, shiftKey } = event
  const isCommand = holdsCommandKey(event) && !altKey
  const letter = commandLetter(event)
  if (event.key === 'F5' || (isCommand && letter === 'r')) return shiftKey ? 'hardReload' : 'reload'
  if (!isCommand || shiftKey) return undefined
  return letter === 'f' ? 'find' : letter === 'p' ? 'print' : undefined
}
