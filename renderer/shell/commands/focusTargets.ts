/**
 * Finds the element that counts as focused, and recognizes code editors and terminals by the root
 * classes of Monaco and xterm.js.
 */
const CODE_EDITOR = '.monaco-editor'
const TERMINAL = '.xterm'

/** Returns the given element, or the focused one. */
export function resolveFocusTarget(target?: unknown): Element | null {
  return target instanceof Element ? target : document.activeElement
}

export const isInCodeEditor = (element: Element | null | undefined): boolean =>
  Boolean(element?.closest(CODE_EDITOR))

export const isInTerminal = (element: Element | null | undefined): boolean =>
  Boolean(element?.closest(TERMINAL))
