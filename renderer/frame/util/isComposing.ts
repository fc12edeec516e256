import type { KeyboardEvent } from 'react'

/** Safari marks the key that ends the composition of an input method only by its key code. */
export const isComposingKey = ({ isComposing, keyCode }: globalThis.KeyboardEvent): boolean =>
  isComposing || keyCode === 229

export const isComposing = ({ nativeEvent }: Pick<KeyboardEvent, 'nativeEvent'>): boolean =>
  isComposingKey(nativeEvent)

/**
 * Whether this key press saves or sends the text of a multi-line field. Returns false while an input method
 * is composing a character, because that character would be missing.
 */
export const isSubmitChord = (event: KeyboardEvent): boolean =>
  event.key === 'Enter' && (event.ctrlKey || event.metaKey) && !isComposing(event)
