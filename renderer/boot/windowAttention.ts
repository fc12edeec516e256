/** Marks the page while it is hidden or unfocused, so that styles can pause decorative animations. */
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
