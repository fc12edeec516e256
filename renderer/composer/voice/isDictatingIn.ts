/**
 * Whether the user is dictating with a button inside this element. Unmounting the element would lose what
 * isn't transcribed yet.
 */
export function isDictatingIn(element: Element | null): boolean {
  return element?.querySelector('[data-dictating]') != null
}
