// No policy covers calls between browsers, which reach any server. They are taken from the page, and frames with them: each
// frame would bring its own.
for (const name of ['RTCPeerConnection', 'webkitRTCPeerConnection']) {
  Object.defineProperty(window, name, { value: undefined })
}
// Held here, as a script of the page may put others in their place.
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
  // Nobody is told of a clone's shadow.
  const root = apply(attachShadow, this, [{ ...options, clonable: false }])
  watch(root, querySelectorAll)
  return root
}
// These bring shadows that nobody is told of.
for (const owner of [Element.prototype, ShadowRoot.prototype]) owner.setHTMLUnsafe = undefined
Document.parseHTMLUnsafe = undefined
// So do these. What a page writes is put where it would stand, piece by piece.
Document.prototype.open = () => {
  if (!document.currentScript) document.body.replaceChildren()
  return document
}
Document.prototype.write = Document.prototype.writeln = function (...texts) {
  const range = document.createRange()
  const script = document.currentScript
  if (script) range.selectNode(script)
  else range.selectNodeContents(document.body)
  const written = range.createContextualFragment(texts.join(''))
  if (script) script.before(written)
  else document.body.append(written)
}
