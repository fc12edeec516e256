import { type Message, msg, t } from '../../frame/text/t.ts'

/** Translations of the diff library's texts, which are only in English. */
const TEXTS: Record<string, Message> = {
  'Expand Up': msg('Expand up'),
  'Expand Down': msg('Expand down'),
  'Expand All': msg('Expand all'),
  'No newline at end of file': msg('No newline at end of file'),
}
const NAMES = ['title', 'data-title', 'aria-label']

/** Translates the texts of the diff library, including those that it renders later. */
export function wordDiffView(view: HTMLElement | null): (() => void) | undefined {
  if (!view) return undefined
  const word = () => {
    for (const element of view.querySelectorAll('[data-title], svg[aria-label]')) {
      for (const name of NAMES) {
        const text = TEXTS[element.getAttribute(name) ?? '']
        // Setting an equal text would trigger the observer again, forever.
        if (text && t(text) !== element.getAttribute(name)) element.setAttribute(name, t(text))
      }
    }
  }
  word()
  const observer = new MutationObserver(word)
  observer.observe(view, { subtree: true, childList: true, attributeFilter: ['data-title'] })
  return () => observer.disconnect()
}
