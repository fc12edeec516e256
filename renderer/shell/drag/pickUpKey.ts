/**
 * Returns the key that starts a drag at this handle: Space, or Shift+Space if Space already presses the
 * handle.
 */
export const pickUpKey = (handle: Element | undefined): 'Space' | 'Shift+Space' =>
  handle?.matches('[data-own-press], [role=tab]') ? 'Shift+Space' : 'Space'
