export const PAGE_WORLD = 'quorvane'
const TELL = 'quorvaneTell'
const LOOK = 'quorvaneLook'

/** What the scripts in a page report: all of the page's state at once, or text that the user has copied. */
export type PageNews = { title?: string; icon?: string; cursor?: string; copied?: string }

export const PAGE_BINDING = { name: TELL, executionContextName: PAGE_WORLD }

/** Makes the page report its state again. */
export const LOOK_AGAIN = `() => ${LOOK}()`

/** Whether `PAGE_SCRIPT` runs in the page. */
export const IS_FOLLOWED = `() => typeof ${LOOK} === 'function'`

/**
 * Runs in every page, in a context that the page's own scripts can't reach. Reports what the protocol
 * doesn't: titles and icons that scripts set, and the shape of the pointer.
 */
export const PAGE_SCRIPT = `(() => {
  if (window !== top) return
  const tell = globalThis.${TELL}
  let last = ''
  let cursor = 'default'
  const look = () => {
    const icon = document.querySelector('link[rel~="icon" i]')
    const own = location.protocol.startsWith('http') ? location.origin + '/favicon.ico' : ''
    const news = JSON.stringify({ title: document.title, icon: icon?.href || own, cursor })
    if (news !== last) tell((last = news))
  }
  globalThis.${LOOK} = () => ((last = ''), look())
  const watch = () => {
    look()
    let waiting
    const lookSoon = () => (waiting ??= setTimeout(() => ((waiting = undefined), look()), 50))
    new MutationObserver(lookSoon).observe(document.head ?? document, {
      subtree: true, childList: true, characterData: true, attributes: true, attributeFilter: ['href'],
    })
  }
  // A window that a site has opened begins with an empty document, and this script only runs for that one.
  // This event then reports the real document.
  addEventListener('DOMContentLoaded', watch)
  if (document.readyState !== 'loading') watch()
  addEventListener('mousemove', (event) => {
    const element = event.composedPath()[0]
    if (!(element instanceof Element)) return
    const style = getComputedStyle(element).cursor
    const isText = style === 'auto' && document.caretRangeFromPoint?.(event.clientX, event.clientY)?.startContainer
    cursor = style !== 'auto' ? style : element.closest('a[href]') ? 'pointer'
      : element.matches('input:not([type=button],[type=submit],[type=checkbox],[type=radio]), textarea, [contenteditable]')
        || isText?.nodeType === 3 && isText.parentNode === element ? 'text' : 'default'
    look()
  }, { capture: true, passive: true })
  // When a phone opens its keyboard, the page loses half of its room, perhaps the half with the focused
  // field. Scroll to the field then, unless the user had already scrolled away from it.
  let height = innerHeight
  addEventListener('resize', () => {
    const before = height
    height = innerHeight
    let field = document.activeElement
    while (field?.shadowRoot?.activeElement) field = field.shadowRoot.activeElement
    if (height >= before || !field?.matches('input, textarea, [contenteditable]')) return
    const { top, bottom } = field.getBoundingClientRect()
    if (bottom > 0 && top < before) field.scrollIntoView({ block: 'nearest' })
  })
})()`
