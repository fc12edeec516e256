// No policy covers calls between browsers, which reach any server. They are taken from the page, and frames with them: each
// frame would bring its own.
for (const name of ['RTCPeerConnection', 'webkitRTCPeerConnection']) {
  Object.defineProperty(window, name, { value: undefined })
}
const framesOf = (root) => root.querySelectorAll('iframe, frame, object, embed')
const guard = new MutationObserver((changes) => {
  for (const { target } of changes) for (const frame of framesOf(target)) frame.remove()
})
const watch = (root) => guard.observe(root, { childList: true, subtree: true })
watch(document)
const { attachShadow } = Element.prototype
Element.prototype.attachShadow = function (options) {
  const root = attachShadow.call(this, options)
  watch(root)
  return root
}
// These bring shadows that nobody is told of.
for (const owner of [Element.prototype, ShadowRoot.prototype]) owner.setHTMLUnsafe = undefined
Document.parseHTMLUnsafe = undefined
