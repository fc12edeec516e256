/** Returns the key that starts a drag at this handle. If Space already presses it, that is Shift+Space. */
export const pickUpKey = (handle: Element | undefined): 'Space' | 'Shift+Space' =>
  handle?.matches('[data-own-press], [role=tab]') ? 'Shift+Space' : 'Space'
