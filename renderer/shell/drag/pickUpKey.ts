/**
 * Returns the key that starts a drag at this handle. Where Space already presses the element, it is
 * Shift+Space.
 */
export const pickUpKey = (handle: Element | undefined): 'Space' | 'Shift+Space' =>
  handle?.matches('[data-own-press], [role=tab]') ? 'Shift+Space' : 'Space'
