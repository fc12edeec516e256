import type { KeyboardEvent } from 'react'

/** Safari tells the key that ends a composition only by its code. */
export const isComposing = ({ nativeEvent }: KeyboardEvent): boolean =>
  nativeEvent.isComposing || nativeEvent.keyCode === 229
