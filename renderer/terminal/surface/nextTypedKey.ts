type Translate = (character: string) => string

const waiting = new Map<string, Translate>()

/**
 * Changes the next character that the user types in a terminal, as if a modifier were held on the keyboard.
 */
export function translateNextKey(terminalId: string, translate: Translate): () => void {
  waiting.set(terminalId, translate)
  return () => {
    if (waiting.get(terminalId) === translate) waiting.delete(terminalId)
  }
}

/**
 * Applies the modifier key, such as Control, that `translateNextKey` has set for the next typed character.
 * Doesn't change pasted text or the widget's replies to programs.
 */
export function translateTyped(terminalId: string, data: string): string {
  const translate = /^[ -~]$/.test(data) ? waiting.get(terminalId) : undefined
  if (!translate) return data
  waiting.delete(terminalId)
  return translate(data)
}
