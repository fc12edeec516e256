import type { Plugin } from 'vite'

const MAKER = 'getGlobalResizeObserver'

/**
 * The conversation's list makes its one observer when it measures its first row. Minified, it does so inside the
 * function that has this row, and the observer would keep the row's whole conversation for as long as the window lives.
 */
export function listObserver(): Plugin {
  return {
    name: 'quorvane-list-observer',
    apply: 'build',
    transform: {
      filter: { id: /@legendapp\/list\/react\.mjs/ },
      handler(code) {
        if (!code.includes(`function ${MAKER}()`))
          this.error(`The list no longer has ${MAKER}: see whether this plugin is still needed.`)
        return { code: `${code}\nif (typeof ResizeObserver !== 'undefined') ${MAKER}()`, map: null }
      },
    },
  }
}
