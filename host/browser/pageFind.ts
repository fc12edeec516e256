/*
 * Searches a page for text by running a script inside it, and hands the position and number of
 * matches back to the host. The script keeps the matches, the current index and its style sheet in
 * a global of the page's JavaScript context, so a later call can step to the next match without
 * searching again. That global vanishes with the document, after which the next call searches
 * anew. The host itself stores nothing but a request counter.
 */
import type { BrowserFindResult } from '../../renderer/contracts/records/hosts/browser.ts'
import type { LivePage } from './livePage.ts'

/**
 * With `findNext` true, the script searches anew and selects the first match, whatever `forward`
 * says. With false, it steps through the matches it already has and reads neither `text` nor
 * `matchCase`. Steps wrap around: going backward from the first of 3 matches gives (0 - 1 + 3) % 3
 * = 2, so the third.
 */
export type FindRequest = { text: string; forward: boolean; findNext: boolean; matchCase: boolean }

/**
 * Finds and highlights the matches itself, because the browser's own search needs a window. A match may span
 * several elements, but not several blocks of text.
 */
const FIND = `async (text, forward, isNew, matchCase) => {
  // Also start anew if the user has gone to another page since they began to search.
  const isFirst = isNew || !globalThis.quorvaneFind
  const state = (globalThis.quorvaneFind ??= { ranges: [], index: -1 })
  if (isFirst) {
    // In lower case, İ would be two characters, and the positions of all later matches would be wrong.
    const fold = (value) => (matchCase ? value : value.replaceAll('İ', 'i').toLowerCase())
    const blocks = new Map()
    const walker = document.createTreeWalker(document.body ?? document, NodeFilter.SHOW_TEXT)
    const blockOf = (node) => {
      let element = node.parentElement
      while (element?.parentElement && getComputedStyle(element).display.startsWith('inline')) element = element.parentElement
      return element
    }
    for (let node = walker.nextNode(); node; node = walker.nextNode()) {
      if (!node.data || !node.parentElement?.checkVisibility({ visibilityProperty: true })) continue
      const block = blockOf(node)
      if (!blocks.has(block)) blocks.set(block, [])
      blocks.get(block).push(node)
    }
    state.ranges = []
    const wanted = fold(text)
    for (const nodes of blocks.values()) {
      const whole = fold(nodes.map((node) => node.data).join(''))
      const place = (offset) => {
        let left = offset
        for (const node of nodes) { if (left <= node.length) return [node, left]; left -= node.length }
        return [nodes.at(-1), nodes.at(-1).length]
      }
      for (let at = whole.indexOf(wanted); at >= 0 && state.ranges.length < 5000; at = whole.indexOf(wanted, at + wanted.length)) {
        const range = new Range()
        range.setStart(...place(at))
        range.setEnd(...place(at + wanted.length))
        state.ranges.push(range)
      }
    }
    state.index = state.ranges.length ? 0 : -1
  } else if (state.ranges.length) {
    state.index = (state.index + (forward ? 1 : -1) + state.ranges.length) % state.ranges.length
  }
  const current = state.ranges[state.index]
  CSS.highlights.set('quorvane-find', new Highlight(...state.ranges))
  CSS.highlights.set('quorvane-found', new Highlight(...(current ? [current] : [])))
  if (!state.sheet) {
    // Many sites forbid style elements that aren't their own, but no site can forbid this.
    state.sheet = new CSSStyleSheet()
    state.sheet.replaceSync('::highlight(quorvane-find){background:#ffe08a;color:#000}::highlight(quorvane-found){background:#ff9632;color:#000}')
    document.adoptedStyleSheets.push(state.sheet)
  }
  // Scroll to the match itself, not only to its element, which can be as long as a whole log.
  for (let box = current?.startContainer.parentElement; box; box = box.parentElement) {
    const view = box === document.scrollingElement ? new DOMRect(0, 0, innerWidth, innerHeight) : box.getBoundingClientRect()
    const found = current.getBoundingClientRect()
    const left = found.left < view.left ? found.left - view.left : Math.max(0, found.right - view.right)
    box.scrollBy({ top: (found.top + found.bottom - view.top - view.bottom) / 2, left, behavior: 'instant' })
  }
  return [state.index + 1, state.ranges.length]
}`

/**
 * Reads the sheet before deleting the global that holds it, and filters by identity so that the
 * site's own adopted sheets stay. If there was no search, `sheet` is undefined and the filter
 * removes nothing.
 */
const FORGET = `() => {
  const sheet = globalThis.quorvaneFind?.sheet
  document.adoptedStyleSheets = document.adoptedStyleSheets.filter((other) => other !== sheet)
  delete globalThis.quorvaneFind
  CSS.highlights.delete('quorvane-find')
  CSS.highlights.delete('quorvane-found')
}`

/**
 * Shared by the searches of all pages and tabs, so no two requests of this process have the same
 * number.
 */
let lastRequest = 0

export async function findInPage(
  page: LivePage,
  tabId: string,
  { text, forward, findNext, matchCase }: FindRequest,
): Promise<BrowserFindResult> {
  lastRequest += 1
  // Copied before the wait below, during which another search may raise the counter.
  const requestId = lastRequest
  // `findNext` arrives in the script as `isNew`. The ordinal counts from 1, and is 0 if nothing
  // matches, because the index is then -1. The script stops collecting at 5000 matches, so a
  // larger number is never reported.
  const [activeMatchOrdinal, matches] = await page.call<[number, number]>(
    FIND,
    text,
    forward,
    findNext,
    matchCase,
  )
  // One call returns the whole result, so no further updates follow for this request.
  return { tabId, requestId, activeMatchOrdinal, matches, finalUpdate: true }
}

export const stopFinding = (page: LivePage): Promise<void> => page.call(FORGET)
