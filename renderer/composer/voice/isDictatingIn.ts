/** Whether the user is dictating with a button in there. What is being said, or not yet written down, goes with it. */
export function isDictatingIn(element: Element | null): boolean {
  return element?.querySelector('[data-dictating]') != null
}
