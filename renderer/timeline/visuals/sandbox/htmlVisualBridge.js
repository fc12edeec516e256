// Runs in an HTML visual before the page's own scripts. This file is inserted into the page as text, within a
// function that has the parameter `initialContext`.
/* global initialContext */
const post = (message) => parent.postMessage({ jsonrpc: '2.0', ...message }, '*')
const root = document.documentElement

const style = (document.head ?? root).appendChild(document.createElement('style'))
/**
 * Replaces the text of the one style element, so rules of an earlier theme don't linger. A dark
 * theme with `--accent` set to `#08f` starts with `:root{color-scheme:dark;--accent:#08f;}`.
 * `:where()` has no specificity, so a page's own element selectors win over these defaults.
 */
function applyTheme({ theme, styles }) {
  const variables = Object.entries(styles.variables).map(([name, value]) => `${name}:${value};`)
  style.textContent = `:root{color-scheme:${theme};${variables.join('')}}
:where(:root){background:var(--background);color:var(--foreground);font:14px/1.5 var(--font-sans);text-size-adjust:none}
:where(body){margin:0;padding:12px}
:where(code,kbd,pre,samp){font-family:var(--font-mono)}`
}
applyTheme(initialContext)
addEventListener('message', ({ source, data }) => {
  if (source === parent && data?.method === 'ui/notifications/host-context-changed') applyTheme(data.params)
})

/**
 * Undefined at first, so the first measurement is posted whatever it is. The host takes that
 * message as the sign that the page runs.
 */
let sentHeight
function reportHeight() {
  // `scrollHeight` is never less than the height of the frame, so on its own it would keep a frame
  // from shrinking. In a frame of 400 pixels, content of 900 reports 900, and content of 120.4
  // falls back to the box of the root and reports 121.
  const height = Math.ceil(
    root.scrollHeight > root.clientHeight ? root.scrollHeight : root.getBoundingClientRect().height,
  )
  if (height !== sentHeight) post({ method: 'ui/notifications/size-changed', params: { height } })
  sentHeight = height
}
addEventListener('DOMContentLoaded', () => {
  const observer = new ResizeObserver(reportHeight)
  observer.observe(root)
  if (document.body) observer.observe(document.body)
  reportHeight()
})
addEventListener('load', reportHeight)

let linkCount = 0
function requestLink(url) {
  if (/^https?:\/\//i.test(url))
    post({ id: `quorvane-link-${++linkCount}`, method: 'ui/open-link', params: { url } })
}
// Returns null, as a browser does for a blocked window. Comparing with false lets the request
// through where the browser doesn't support `userActivation`.
window.open = (url) => {
  if (navigator.userActivation?.isActive !== false) requestLink(String(url))
  return null
}
function followLink(event) {
  // The composed path also finds links inside open shadow roots, for which `target` would be only
  // the host element. It contains the document and the window too, which have no `matches`.
  const link = event.composedPath().find((node) => node.matches?.('a[href],area[href]'))
  const href = link?.getAttribute('href').trim()
  if (!link || /^javascript:/i.test(href)) return
  event.preventDefault()
  // The default action is already prevented, so links within the page must scroll here:
  // `#caf%C3%A9` finds the id `café`. Other links need a real click, not one made by a script.
  if (href.startsWith('#')) document.getElementById(decodeURIComponent(href.slice(1)))?.scrollIntoView()
  else if (event.isTrusted) requestLink(href)
}
addEventListener('click', followLink, true)

// The sandbox blocks forms, and doesn't even fire their submit event. So handle the submit buttons here.
const isSubmitter = (control) => control.type === 'submit' || control.type === 'image'
const isLineField = (control) =>
  control instanceof HTMLInputElement &&
  /^(?:text|search|url|tel|email|password|date|month|week|time|datetime-local|number)$/.test(control.type)
function submit(form, submitter) {
  if (form.noValidate || submitter?.formNoValidate || form.reportValidity()) {
    form.dispatchEvent(new SubmitEvent('submit', { bubbles: true, cancelable: true, submitter }))
  }
}
// Listens while the event bubbles, so the page's own handlers run first and can prevent the
// submission. `closest` finds the button when the click hits an icon in it.
addEventListener('click', (event) => {
  const control = event.target.closest?.('button,input')
  if (event.defaultPrevented || !control?.form || !isSubmitter(control)) return
  event.preventDefault()
  submit(control.form, control)
})
addEventListener('keydown', (event) => {
  const { form } = event.target
  if (
    event.key !== 'Enter' ||
    event.isComposing ||
    event.defaultPrevented ||
    !form ||
    !isLineField(event.target)
  )
    return
  event.preventDefault()
  // Compares `control.form` instead of searching inside the form, because a control elsewhere can
  // belong to it through its `form` attribute. Document order makes the first submit button the
  // default one.
  const controls = [...document.querySelectorAll('button,input')].filter((control) => control.form === form)
  const submitter = controls.find(isSubmitter)
  // The click goes through the listener above, which submits the form. Without a submit button,
  // Enter submits a form with a single line field, but not one with a name and an email field.
  if (submitter) submitter.click()
  else if (controls.filter(isLineField).length === 1) submit(form)
})
