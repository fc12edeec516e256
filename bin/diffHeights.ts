import type { Plugin } from 'vite'

/** Of the function that measures a pair: its start, what it clears before it measures, the measuring, and the rest. */
const MEASURING =
  /const cb = \(\) => \{(\s*ele1\.style\.height = "auto";\s*ele2\.style\.height = "auto";)([^]*?)(const maxHeight = )/

/** The browser also tells of the height that was just set. */
const UNLESS_SET = `
  const now = () => Math.max(...[ele1, ele2].map((element) => element.getBoundingClientRect().height));
  if (wrapper1.dataset.syncHeight && Number(wrapper1.dataset.syncHeight) === now()) return;`

/**
 * Side by side, the diff view gives both lines of a pair the height of the higher one. It does so for each gap between the
 * changes, one after the other, and has the browser lay out the whole diff anew for each. With a pause before and after the
 * measuring, all pairs are cleared, measured and set together.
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
