type Keys = Pick<KeyboardEvent, 'key' | 'ctrlKey' | 'metaKey' | 'altKey' | 'shiftKey'>

export type BrowserShortcut = 'reload' | 'hardReload' | 'find' | 'print'

/** What a key does to the browser itself. All others belong to the page. */
export function browserShortcut({
  key,
  ctrlKey,
  metaKey,
  altKey,
  shiftKey,
}: Keys): BrowserShortcut | undefined {
  const isCommand = (ctrlKey || metaKey) && !altKey
  const letter = key.toLowerCase()
  if (key === 'F5' || (isCommand && letter === 'r')) return shiftKey ? 'hardReload' : 'reload'
  if (!isCommand || shiftKey) return undefined
  return letter === 'f' ? 'find' : letter === 'p' ? 'print' : undefined
}
