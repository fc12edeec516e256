import type { Plugin } from 'vite'

/**
 * Matches the start of the diff view's function that measures a pair of lines. Its groups capture the code
 * that resets both heights, the code that measures them, and what follows.
 */
const MEASURING =
  /const cb = \(\) => \{(\s*ele1\.style\.height = "auto";\s*ele2\.style\.height = "auto";)([^]*?)(const maxHeight = )/

/**
 * Code that skips measuring a pair of lines if they still have the height that the diff view has just set.
 * Setting the height would otherwise trigger another measurement.
 */
const UNLESS_SET = `
  const now = () => Math.max(...[ele1, ele2].map((element) => element.getBoundingClientRect().height));
  if (wrapper1.dataset.syncHeight && Number(wrapper1.dataset.syncHeight) === now()) return;`

/**
 * In the split view, the diff view gives both lines of a pair the height of the taller one. It handles the
 * gaps between the changes one after the other, and each time the browser has to lay out the whole diff
 * again. This plugin adds a pause before and after the measuring, so that all pairs are reset, measured and
 * set together.
 */
export function diffHeights(): Plugin {
  return {
    name: 'quorvane-diff-heights',
    apply: 'build',
    transform: {
      filter: { id: /@git-diff-view\/react\/dist\/esm\/index\.mjs/ },
      handler(code) {
        if (!MEASURING.test(code))
          this.error(
            'The diff view measures its lines in another way: see whether this plugin is still needed.',
          )
        const together = `const cb = async () => {${UNLESS_SET}$1 await 0; $2 await 0; $3`
        return { code: code.replace(MEASURING, together), map: null }
      },
    },
  }
}
