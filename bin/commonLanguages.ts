import type { Plugin } from 'vite'

const ID = '\0common-languages'

/** The diff view asks its highlighter for every language there is. The common ones weigh a quarter of that. */
export function commonLanguages(): Plugin {
  return {
    name: 'common-languages',
    enforce: 'pre',
    resolveId: (source, importer) =>
      source === 'lowlight' && importer?.includes('@git-diff-view') ? ID : null,
    load: (id) => (id === ID ? "export { common as all, createLowlight } from 'lowlight'" : null),
  }
}
