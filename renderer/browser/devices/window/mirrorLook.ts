const STYLES = 'style, link[rel="stylesheet"]'

/**
 * The UI library sets the height of dialogs to that of the main window. In another window, use its own
 * height.
 */
const OWN_HEIGHT =
  '.modal__backdrop, .alert-dialog__backdrop { --visual-viewport-height: 100dvh !important; }'

/**
 * Copies the styles and theme of this window to another one, and keeps them in sync. Returns a function that
 * stops this.
 */
export function mirrorLook({ document: target }: Window, title: string): () => void {
  target.title = title
  const height = target.createElement('style')
  height.textContent = OWN_HEIGHT
  const added: Element[] = [height]
  target.head.append(height)

  const copyStyles = (nodes: Iterable<Node>) => {
    for (const node of nodes) {
      if (!(node instanceof Element) || !node.matches(STYLES)) continue
      const copy = target.importNode(node, true)
      // The other window keeps the base URL that this page had when it opened the window, so don't copy
      // relative addresses.
      if (node instanceof HTMLLinkElement) copy.setAttribute('href', node.href)
      added.push(copy)
      height.before(copy)
    }
  }
  const copyAttributes = () => {
    const [from, to] = [document.documentElement, target.documentElement]
    for (const name of to.getAttributeNames()) if (!from.hasAttribute(name)) to.removeAttribute(name)
    for (const { name, value } of from.attributes) to.setAttribute(name, value)
  }
  copyStyles(document.querySelectorAll(STYLES))
  copyAttributes()
  // The app adds styles when it loads more of its code. Copy these, too.
  const styles = new MutationObserver((changes) =>
    changes.forEach(({ addedNodes }) => copyStyles(addedNodes)),
  )
  styles.observe(document.head, { childList: true })
  const attributes = new MutationObserver(copyAttributes)
  attributes.observe(document.documentElement, { attributes: true })
  return () => {
    styles.disconnect()
    attributes.disconnect()
    for (const element of added) element.remove()
  }
}
