type Translate = (character: string) => string

const waiting = new Map<string, Translate>()

/** Changes the next character that is typed into a terminal, as a modifier does that is held beside the keyboard. */
export function translateNextKey(terminalId: string, translate: Translate): () => void {
  waiting.set(terminalId, translate)
  return () => {
    if (waiting.get(terminalId) === translate) waiting.delete(terminalId)
  }
}

/** What a widget sends: its answers to programs and pasted text pass as they are. */
export function translateTyped(terminalId: string, data: string): string {
  const translate = /^[ -~]$/.test(data) ? waiting.get(terminalId) : undefined
  if (!translate) return data
  waiting.delete(terminalId)
  return translate(data)
}
