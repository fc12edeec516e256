/**
 * Loads the styles by script. A browser would otherwise show nothing before they have arrived, not even the
 * boot screen, and they are by far the largest file. This way, only the client's entry module waits for them.
 */
export function loadStyles() {
  const links = [...document.querySelectorAll<HTMLLinkElement>('link[rel="preload"][as="style"]')]
  globalThis.quorvaneStyles = Promise.all(
    links.map(
      (link) =>
        new Promise((resolve) => {
          const sheet = document.createElement('link')
          sheet.addEventListener('load', resolve)
          // The boot screen handles a missing file, so continue in this case, too.
          sheet.addEventListener('error', resolve)
          sheet.rel = 'stylesheet'
          sheet.crossOrigin = link.crossOrigin
          sheet.href = link.href
          // Replace the link in place, so that styles which are added later still come after this one.
          link.replaceWith(sheet)
        }),
    ),
  )
}
