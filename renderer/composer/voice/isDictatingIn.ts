/**
 * Whether the user is dictating with a button inside this element. Unmounting the button would end the
 * recording while the user is still speaking.
 */
export function isDictatingIn(element: Element | null): boolean {
  return element?.querySelector('[data-dictating]') != null
}
