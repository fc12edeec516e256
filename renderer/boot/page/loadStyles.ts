/**
 * Loads the styles by script. They are by far the largest file for which a browser would wait before it shows
 * anything, even the boot screen. This way they block nothing, and the client's entry module waits for them
 * instead.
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
