/**
 * The styles are by far the largest file that a browser would wait for before it shows anything, the boot screen included.
 * Asked for by a script, they hold up nothing; the client's entry waits for them instead.
 */
export function loadStyles() {
  const links = [...document.querySelectorAll<HTMLLinkElement>('link[rel="preload"][as="style"]')]
  globalThis.quorvaneStyles = Promise.all(
    links.map(
      (link) =>
        new Promise((resolve) => {
          const sheet = document.createElement('link')
          sheet.addEventListener('load', resolve)
          // The boot screen sees to files that are missing.
          sheet.addEventListener('error', resolve)
          sheet.rel = 'stylesheet'
          sheet.crossOrigin = link.crossOrigin
          sheet.href = link.href
          // Other styles come behind it, as they would have.
          link.replaceWith(sheet)
        }),
    ),
  )
}
