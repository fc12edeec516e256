/*
 * The browser has its own clipboard, separate from that of the user's system. These scripts connect the two.
 */

const COPIED = 'quorvane-copied'
const MOST_LETTERS = 5_000_000

/**
 * Replaces the page's clipboard functions, so that copied text also reaches the user's own clipboard.
 * Listening to copy events isn't enough, because buttons in a page can copy text without one. Must run in the
 * page's own JavaScript context.
 */
export const CLIPBOARD_SCRIPT = `(() => {
  const { clipboard, userActivation } = navigator
  if (!clipboard) return
  const tell = (text) => dispatchEvent(new CustomEvent('${COPIED}', { detail: String(text) }))
  const [writeText, write] = [clipboard.writeText.bind(clipboard), clipboard.write.bind(clipboard)]
  // After a click or key press, the text also reaches the user's own clipboard. So if only this browser
  // refuses to store it, don't report that to the page.
  const orDone = (writing, wasActive) => (wasActive ? writing.catch(() => undefined) : writing)
  clipboard.writeText = (text) => (tell(text), orDone(writeText(text), userActivation.isActive))
  clipboard.write = (items) => {
    const item = [...items].find(({ types }) => types.includes('text/plain'))
    if (item) item.getType('text/plain').then((text) => text.text()).then(tell, () => undefined)
    return orDone(write(items), item && userActivation.isActive)
  }
})()`

/** Runs in our own context of the page, and reports the text that is copied there. */
export const COPY_SCRIPT = (binding: string) => `(() => {
  const tell = globalThis.${binding}
  const copied = (text) => {
    if (text && text.length <= ${MOST_LETTERS}) tell(JSON.stringify({ copied: text }))
  }
  addEventListener('${COPIED}', ({ detail }) => copied(String(detail)))
  addEventListener('copy', (event) => {
    const field = event.composedPath()[0]
    const selected = typeof field?.selectionStart === 'number'
      ? field.value.slice(field.selectionStart, field.selectionEnd)
      : String(getSelection())
    copied(event.defaultPrevented ? event.clipboardData?.getData('text/plain') : selected)
  })
})()`

/** Returns the selected text, for the user's clipboard. Passwords can't be copied, as in any browser. */
export const READ_SELECTION = `() => {
  let field = document.activeElement
  while (field?.shadowRoot?.activeElement) field = field.shadowRoot.activeElement
  const isText = typeof field?.selectionStart === 'number' && field.type !== 'password'
  return String(getSelection()) || (isText ? field.value.slice(field.selectionStart, field.selectionEnd) : '')
}`

/** Pastes a picture at the caret, as if it came from the page's own clipboard. */
export const PASTE_PICTURE = `(data, type) => {
  const picture = Uint8Array.from(atob(data), (letter) => letter.charCodeAt(0))
  const clipboardData = new DataTransfer()
  clipboardData.items.add(new File([picture], 'image.' + type.replace(/^image\\/|\\+.*$/g, ''), { type }))
  let target = document.activeElement ?? document.body
  while (target.shadowRoot?.activeElement) target = target.shadowRoot.activeElement
  target.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true, composed: true }))
}`
