import type { KeyboardEvent } from 'react'

/** Safari tells the key that ends a composition only by its code. */
export const isComposingKey = ({ isComposing, keyCode }: globalThis.KeyboardEvent): boolean =>
  isComposing || keyCode === 229

export const isComposing = ({ nativeEvent }: Pick<KeyboardEvent, 'nativeEvent'>): boolean =>
  isComposingKey(nativeEvent)

/** Saves or sends what a field of several lines holds. A composed letter that isn't done yet would be left out. */
export const isSubmitChord = (event: KeyboardEvent): boolean =>
  event.key === 'Enter' && (event.ctrlKey || event.metaKey) && !isComposing(event)
