import { type Message, msg, t } from '../../frame/text/t.ts'

/** What the diff view says by itself, and in English alone. */
const TEXTS: Record<string, Message> = {
  'Expand Up': msg('Expand up'),
  'Expand Down': msg('Expand down'),
  'Expand All': msg('Expand all'),
  'No newline at end of file': msg('No newline at end of file'),
}
const NAMES = ['title', 'data-title', 'aria-label']

/** Puts the user's language in place of the view's own texts, also in what it draws later. */
export function wordDiffView(view: HTMLElement | null): (() => void) | undefined {
  if (!view) return undefined
  const word = () => {
    for (const element of view.querySelectorAll('[data-title], svg[aria-label]')) {
      for (const name of NAMES) {
        const text = TEXTS[element.getAttribute(name) ?? '']
        // What is the same in both languages would be found changed for ever.
        if (text && t(text) !== element.getAttribute(name)) element.setAttribute(name, t(text))
      }
    }
  }
  word()
  const observer = new MutationObserver(word)
  observer.observe(view, { subtree: true, childList: true, attributeFilter: ['data-title'] })
  return () => observer.disconnect()
}
