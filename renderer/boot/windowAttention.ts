/** Marks the page while nobody looks at it: styles then pause what only decorates. */
export function trackWindowAttention(): void {
  const root = document.documentElement
  const update = () => {
    root.toggleAttribute('data-app-hidden', document.hidden)
    root.toggleAttribute('data-app-unfocused', !document.hasFocus())
  }
  update()
  document.addEventListener('visibilitychange', update)
  window.addEventListener('focus', update)
  window.addEventListener('blur', update)
}
