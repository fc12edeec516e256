import type { KeyboardEvent } from 'react'

/** Safari tells the key that ends a composition only by its code. */
export const isComposingKey = ({ isComposing, keyCode }: globalThis.KeyboardEvent): boolean =>
  isComposing || keyCode === 229

export const isComposing = ({ nativeEvent }: Pick<KeyboardEvent, 'nativeEvent'>): boolean =>
  isComposingKey(nativeEvent)
