import type { BrowserInput } from '../../contracts/wire/frames.ts'
import { isComposingKey } from '../../frame/util/isComposing.ts'

type NamedKey = Extract<BrowserInput, { kind: 'key' }>['key']

export const MIRROR_KEY_NAMES: Readonly<Record<string, NamedKey | undefined>> = {
  Enter: 'enter',
  Backspace: 'backspace',
  Tab: 'tab',
  Escape: 'escape',
  ArrowUp: 'arrow-up',
  ArrowDown: 'arrow-down',
  ArrowLeft: 'arrow-left',
  ArrowRight: 'arrow-right',
  Delete: 'delete',
  Home: 'home',
  End: 'end',
  PageUp: 'page-up',
  PageDown: 'page-down',
}

const MOST_UNITS = 1024

/**
 * Sends what the user types to a page of the host's browser that this window only mirrors. A hidden text
 * field receives the keys. On-screen keyboards may report one letter as a key, as input and as part of a
 * composition, so duplicates are skipped. Returns a function that stops listening.
 */
export function createMirrorTyping(
  field: HTMLTextAreaElement,
  send: (input: BrowserInput) => void,
): () => void {
  const listening = new AbortController()
  const { signal } = listening
  let isComposing = false
  let justCommitted: string | undefined
  const sentKeys = new Set<NamedKey>()

  /**
   * The key handler and the text field may both report one key press. They do so in the same task, so a key
   * is only sent once per task.
   */
  const sendKey = (key: NamedKey) => {
    if (sentKeys.has(key)) return
    sentKeys.add(key)
    setTimeout(() => sentKeys.delete(key))
    send({ kind: 'key', key })
  }
  const sendText = (text: string) => {
    for (const part of splitText(text)) send({ kind: 'insert-text', text: part })
  }
  const takeText = (data: string | null) => {
    const text = field.value || data || ''
    field.value = ''
    return text
  }
  const keyOf = (inputType: string): NamedKey | undefined => {
    if (inputType.startsWith('delete') && inputType.endsWith('Backward')) return 'backspace'
    return inputType === 'insertLineBreak' || inputType === 'insertParagraph' ? 'enter' : undefined
  }

  field.addEventListener(
    'keydown',
    (event) => {
      const key = MIRROR_KEY_NAMES[event.key]
      if (!key || isComposingKey(event) || event.ctrlKey || event.metaKey || event.altKey) return
      event.preventDefault()
      event.stopPropagation()
      sendKey(key)
    },
    { signal },
  )
  field.addEventListener(
    'beforeinput',
    (event) => {
      const key = isComposing ? undefined : keyOf(event.inputType)
      if (!key) return
      event.preventDefault()
      sendKey(key)
    },
    { signal },
  )
  field.addEventListener(
    'input',
    (event) => {
      const { inputType, isComposing: composes, data } = event as InputEvent
      const key = keyOf(inputType)
      if (isComposing || composes) return
      const text = takeText(data)
      if (key) return sendKey(key)
      if (text && text !== justCommitted) sendText(text)
    },
    { signal },
  )
  field.addEventListener(
    'compositionstart',
    () => {
      isComposing = true
      justCommitted = undefined
    },
    { signal },
  )
  field.addEventListener(
    'compositionend',
    ({ data }) => {
      isComposing = false
      const text = data || field.value
      field.value = ''
      justCommitted = text
      setTimeout(() => (justCommitted = undefined))
      if (text) sendText(text)
    },
    { signal },
  )
  return () => listening.abort()
}

/**
 * Splits a text into parts with the maximum length that hosts accept, in UTF-16 units. Keeps surrogate pairs
 * together.
 */
export function splitText(text: string): string[] {
  const parts: string[] = []
  for (let start = 0; start < text.length;) {
    let end = Math.min(text.length, start + MOST_UNITS)
    if (end < text.length && /[\uD800-\uDBFF]/.test(text[end - 1]!)) end -= 1
    parts.push(text.slice(start, end))
    start = end
  }
  return parts
}
