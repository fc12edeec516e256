import type { KeyboardEvent } from 'react'

/**
 * Whether an input method is using this key press to compose text. In Safari, the key that ends the
 * composition can only be recognized by its key code.
 */
export const isComposingKey = ({ isComposing, keyCode }: globalThis.KeyboardEvent): boolean =>
  isComposing || keyCode === 229

export const isComposing = ({ nativeEvent }: Pick<KeyboardEvent, 'nativeEvent'>): boolean =>
  isComposingKey(nativeEvent)

/**
 * Whether this key press saves or sends the text of a multi-line field. Returns false while an input method
 * is composing text, because the unfinished part would be missing.
 */
export const isSubmitChord = (event: KeyboardEvent): boolean =>
  event.key === 'Enter' && (event.ctrlKey || event.metaKey) && !isComposing(event)
