/** The key that begins a drag at this handle. Space presses what can be pressed, so there it takes Shift as well. */
export const pickUpKey = (handle: Element | undefined): 'Space' | 'Shift+Space' =>
  handle?.matches('[data-own-press], [role=tab]') ? 'Shift+Space' : 'Space'
