/**
 * Runs in every frame, in our own context, and shows the user the options of an open `<select>`. The browser
 * would list them in a separate window, which isn't in the page's pictures. So while the list is open, the
 * `<select>` gets an appearance whose list is a part of the page. Keys, events and the available options stay
 * the browser's own.
 */
export const LISTS_SCRIPT = `(() => {
  if (!CSS.supports('appearance', 'base-select')) return
  const sheet = new CSSStyleSheet()
  sheet.replaceSync('::picker(select) { appearance: base-select !important }')
  const show = (choice) => {
    const { style } = choice
    const { offsetWidth, offsetHeight } = choice
    const look = {
      appearance: 'base-select', 'box-sizing': 'border-box', 'min-height': '0', 'padding-block': '0',
      'align-items': 'center', 'white-space': 'nowrap', overflow: 'clip', transition: 'none',
      width: offsetWidth + 'px', height: offsetHeight + 'px',
    }
    const before = Object.keys(look).map((name) => [name, style.getPropertyValue(name), style.getPropertyPriority(name)])
    const hadStyle = choice.hasAttribute('style')
    const root = choice.getRootNode()
    root.adoptedStyleSheets = [...root.adoptedStyleSheets, sheet]
    for (const name in look) style.setProperty(name, look[name], 'important')
    const watch = () => {
      if (choice.matches(':open')) return requestAnimationFrame(watch)
      root.adoptedStyleSheets = root.adoptedStyleSheets.filter((each) => each !== sheet)
      for (const [name, value, priority] of before) style.setProperty(name, value, priority)
      if (!hadStyle && !style.length) choice.removeAttribute('style')
    }
    // The list opens only after this event, unless the page prevents that. So wait before checking it.
    requestAnimationFrame(() => requestAnimationFrame(watch))
  }
  const opensByKey = ({ key, altKey }) =>
    key === ' ' || key === 'F4' || (key.startsWith('Arrow') && (altKey || navigator.platform.startsWith('Mac')))
  const follow = (event) => {
    const choice = event.composedPath()[0]
    if (!(choice instanceof HTMLSelectElement) || choice.multiple || choice.size > 1) return
    if (choice.matches(':disabled, :open')) return
    if (event.type === 'mousedown' ? event.button === 0 : opensByKey(event)) show(choice)
  }
  addEventListener('mousedown', follow, true)
  addEventListener('keydown', follow, true)
})()`
