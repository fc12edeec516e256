/** Sets the last session's light or dark appearance before the first paint. The full theme follows later. */
export function paintStoredAppearance() {
  try {
    const read = (key: string) => JSON.parse(localStorage.getItem(key) ?? 'null')
    const boot = read('quorvane-boot') ?? {}
    let appearance = boot.appearance
    if (appearance !== 'light' && appearance !== 'dark') {
      // On a first visit there are no settings, and their default is dark.
      appearance = (read('quorvane-shared-settings') ?? { themeMode: 'dark' }).themeMode
    }
    if (appearance !== 'light' && appearance !== 'dark') {
      appearance = window.matchMedia?.('(prefers-color-scheme: dark)').matches === false ? 'light' : 'dark'
    }
    const root = document.documentElement
    root.classList.remove('light', 'dark')
    root.classList.add(appearance)
    root.setAttribute('data-theme', appearance)
    if (boot.bg) root.style.backgroundColor = boot.bg
  } catch {
    // The page stays dark until the renderer applies the theme.
  }
}
