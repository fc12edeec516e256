// Remove WebRTC from the page, because it can reach any server, and no content security policy covers it.
// Also remove frames, because each frame would have its own copy of WebRTC.
for (const name of ['RTCPeerConnection', 'webkitRTCPeerConnection']) {
  Object.defineProperty(window, name, { value: undefined })
}
// Keep the browser's own functions, because a script of the page may replace them.
const { apply } = Reflect
const { attachShadow, remove } = Element.prototype
const Observer = MutationObserver
const { observe } = Observer.prototype
function watch(root, querySelectorAll) {
  const removeFrames = () => {
    const frames = apply(querySelectorAll, root, ['iframe, frame, object, embed'])
    for (let at = 0; frames[at]; at++) apply(remove, frames[at], [])
  }
  apply(observe, new Observer(removeFrames), [root, { __proto__: null, childList: true, subtree: true }])
}
watch(document, document.querySelectorAll)
const { querySelectorAll } = DocumentFragment.prototype
Element.prototype.attachShadow = function (options) {
  // Prevent clones of this shadow root, because frames in a clone wouldn't be removed.
  const root = apply(attachShadow, this, [{ ...options, clonable: false }])
  watch(root, querySelectorAll)
  return root
}
// Disable these functions. They create shadow roots without `attachShadow`, so frames in such a root wouldn't
// be removed.
for (const owner of [Element.prototype, ShadowRoot.prototype]) owner.setHTMLUnsafe = undefined
Document.parseHTMLUnsafe = undefined
// Replace `document.write`, because the original could create shadow roots whose frames wouldn't be removed.
// HTML that a script writes is inserted at the script's place when the script has ended, because a table may
// be written in pieces.
Document.prototype.open = () => {
  if (!document.currentScript) document.body.replaceChildren()
  return document
}
const written = new Map()
Document.prototype.write = Document.prototype.writeln = function (...texts) {
  const text = texts.join('')
  const script = document.currentScript
  const range = document.createRange()
  if (!script) {
    range.selectNodeContents(document.body)
    return document.body.append(range.createContextualFragment(text))
  }
  const known = written.get(script)
  if (known) return void (known.text += text)
  range.selectNode(script)
  range.collapse(true)
  written.set(script, { range, text })
  queueMicrotask(() => putWritten(script))
}
function putWritten(script) {
  const { range, text } = written.get(script)
  written.delete(script)
  const fragment = range.createContextualFragment(text)
  for (const library of fragment.querySelectorAll('script[src]')) library.async = false
  const isOfHead = [...fragment.children].every(({ localName }) => HEAD_ELEMENTS.includes(localName))
  if (range.startContainer !== document.head || isOfHead) range.insertNode(fragment)
  else if (document.body) document.body.prepend(fragment)
  else showWithBody(fragment)
}
const HEAD_ELEMENTS = ['base', 'link', 'meta', 'script', 'style', 'title']
/** Content that scripts in the head have written for the body, until the body exists. */
let early
function showWithBody(fragment) {
  if (early) return early.append(fragment)
  early = fragment
  const waiting = new Observer(() => {
    if (!document.body || !early) return
    document.body.prepend(early)
    early = undefined
    waiting.disconnect()
  })
  apply(observe, waiting, [document, { __proto__: null, childList: true, subtree: true }])
}
