/* Functions that run in a page, in an isolated context. Those for an element get it as `this`. */

/** Finds the elements that match a selector, also in web components and in frames of the same site. */
export const FIND_ELEMENTS = `(selector, most) => {
  const found = []
  const search = (root) => {
    found.push(...root.querySelectorAll(selector))
    for (const element of root.querySelectorAll('*')) {
      if (element.shadowRoot) search(element.shadowRoot)
      if (element.contentDocument) search(element.contentDocument)
    }
  }
  search(document)
  return found.slice(0, most)
}`

/** Scrolls the element into view. Returns why it can't be clicked, or an empty string. */
export const MAKE_READY = `function (x, y) {
  this.scrollIntoViewIfNeeded()
  const { left, top, width, height } = this.getBoundingClientRect()
  if (!width || !height) return 'It takes no room on the page.'
  const hit = this.getRootNode().elementFromPoint(left + width * x, top + height * y)
  if (!hit || this.contains(hit) || hit.contains(this) || hit.closest('label')?.control === this) return ''
  return 'An element <' + hit.localName + '> lies over it.'
}`

/**
 * Selects a field's content, so that typed text replaces it. Fields such as dates can't be typed into, and
 * get their value here.
 */
export const BEGIN_FILL = `function (value) {
  this.focus()
  if (this.isContentEditable) {
    getSelection().selectAllChildren(this)
    return 'type'
  }
  if (!('value' in this)) return 'none'
  if (/^(?:date|time|month|week|datetime-local|color|range)$/.test(this.type)) {
    this.value = value
    this.dispatchEvent(new Event('input', { bubbles: true }))
    this.dispatchEvent(new Event('change', { bubbles: true }))
    return this.value === value ? 'done' : 'refused'
  }
  this.select?.()
  return 'type'
}`

/** Selects options by their value or their visible label. */
export const CHOOSE_OPTIONS = `function (wanted) {
  if (this.localName !== 'select') return 'It is no list of choices.'
  const options = [...this.options]
  const chosen = wanted.map((name) => options.find((one) => one.value === name || one.label.trim() === name))
  if (chosen.includes(undefined)) return 'It has no such choice.'
  for (const option of options) option.selected = chosen.includes(option)
  this.dispatchEvent(new Event('input', { bubbles: true }))
  this.dispatchEvent(new Event('change', { bubbles: true }))
  return ''
}`

/** Clicks the label of a control that is itself too small to be visible. */
export const PRESS_LABEL = `function () {
  const hasRoom = (element) => Math.min(element.offsetWidth, element.offsetHeight) > 1
  const label = !hasRoom(this) && [...(this.labels ?? [])].find(hasRoom)
  if (label) label.click()
  return Boolean(label)
}`

export const IS_FOR_FILES = `function () { return this.matches('input[type=file]') }`

export const FOCUS = `function () { this.focus() }`

export const STATES = ['visible', 'enabled', 'checked', 'focused', 'editable', 'selected'] as const

export const READ_STATE = `function (state) {
  switch (state) {
    case 'visible': return this.isConnected && this.checkVisibility({ visibilityProperty: true, opacityProperty: true })
    case 'enabled': return !this.matches(':disabled')
    case 'checked': return this.checked ?? this.ariaChecked === 'true'
    case 'focused': return this.matches(':focus')
    case 'editable': return this.isContentEditable || this.matches(':read-write')
    case 'selected': return this.selected ?? this.ariaSelected === 'true'
  }
}`

export const PARTS = ['text', 'value', 'html', 'attribute', 'styles', 'box'] as const

/** Reads a part of an element, such as its text or its styles. Returns null instead of a password. */
export const READ_PART = `function (part, name) {
  const isSecret = this.matches('input[type=password]')
  switch (part) {
    case 'text': return this.innerText ?? this.textContent
    case 'value': return isSecret ? null : String(this.value ?? '')
    case 'attribute': return isSecret && name?.toLowerCase() === 'value' ? null : this.getAttribute(name) ?? ''
    case 'html': {
      const copy = this.cloneNode(true)
      for (const field of [copy, ...copy.querySelectorAll('input')]) {
        if (field.matches('input[type=password]')) field.removeAttribute('value')
      }
      return copy.outerHTML
    }
    case 'box': return JSON.stringify(this.getBoundingClientRect())
    case 'styles': {
      const styles = getComputedStyle(this)
      const names = name ? name.split(/[\\s,]+/) : ['display', 'position', 'width', 'height', 'margin', 'padding', 'color',
        'background-color', 'font', 'border', 'opacity', 'overflow', 'z-index', 'flex', 'grid-template-columns', 'gap']
      return names.map((each) => each + ': ' + styles.getPropertyValue(each)).join('\\n')
    }
  }
}`

export const DESCRIBE = `function () {
  const text = (this.innerText ?? this.textContent ?? '').trim().replace(/\\s+/g, ' ').slice(0, 200)
  return '<' + this.localName + (this.id ? ' id="' + this.id + '"' : '')
    + (this.className && typeof this.className === 'string' ? ' class="' + this.className + '"' : '') + '> ' + text
}`

/**
 * Returns the `src` of each frame in the page. A frame may have navigated since it was loaded, but scripts
 * can't read the current address of a frame from another site.
 */
export const FRAME_ADDRESSES = `() => [...document.querySelectorAll('iframe[src]')].map(({ src }) => src)`

export const READ_STORAGE = `(kind) => JSON.stringify({ ...(kind === 'session' ? sessionStorage : localStorage) }, null, 2)`

export const ADD_STYLE = `(css, url) => {
  const element = document.createElement(url ? 'link' : 'style')
  if (url) Object.assign(element, { rel: 'stylesheet', href: url })
  else element.textContent = css
  document.head.append(element)
}`
