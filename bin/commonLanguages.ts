import type { Plugin } from 'vite'

const ID = '\0common-languages'

/** Gives the diff view's highlighter only the common languages, which are a quarter of the size of all. */
export function commonLanguages(): Plugin {
  return {
    name: 'common-languages',
    enforce: 'pre',
    resolveId: (source, importer) =>
      source === 'lowlight' && importer?.includes('@git-diff-view') ? ID : null,
    load: (id) => (id === ID ? "export { common as all, createLowlight } from 'lowlight'" : null),
  }
}
