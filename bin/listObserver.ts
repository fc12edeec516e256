import type { Plugin } from 'vite'

const MAKER = 'getGlobalResizeObserver'

/**
 * The conversation's list creates its only observer when it measures its first row. In minified code, that
 * happens inside the function that holds this row, so the observer would keep the row's whole conversation in
 * memory until the window closes. This creates the observer when the module loads.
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
