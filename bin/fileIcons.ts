/*
 * Makes the icons of the material-icon-theme package available to the client. The client imports a
 * virtual module with tables from file and folder names to icon names, and loads each icon as an
 * SVG file. The development server reads these files on request, and a build emits them under the
 * same paths. Both use the theme that readTheme returns, which is read once, when first needed.
 */
import { readFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import { dirname, join } from 'node:path'
import type { Plugin } from 'vite'

const MODULE = 'virtual:file-icon-theme'
const FOLDER = 'assets/material-icons/'
const TABLES = ['fileNames', 'fileExtensions', 'folderNames', 'languageIds'] as const

type Manifest = Record<(typeof TABLES)[number], Record<string, string>> & {
  iconDefinitions: Record<string, { iconPath: string } | undefined>
}

/** Serves and emits the icons of files and folders, and gives the client the tables to find them. */
export function fileIcons(): Plugin {
  const root = dirname(createRequire(import.meta.url).resolve('material-icon-theme/package.json'))
  const readIcon = (name: string) => readFileSync(join(root, 'icons', `${name}.svg`))
  let theme: ReturnType<typeof readTheme> | undefined
  const getTheme = () => (theme ??= readTheme(root))

  return {
    name: 'quorvane-file-icons',
    // The `\0` prefix is Rollup's convention for virtual modules, and keeps other plugins from
    // looking for a file.
    resolveId: (id) => (id === MODULE ? `\0${MODULE}` : undefined),
    load(id) {
      if (id !== `\0${MODULE}`) return undefined
      // The inner stringify makes the JSON, the outer one turns it into a string literal. Browsers
      // parse this faster than a large object literal.
      return `export default JSON.parse(${JSON.stringify(JSON.stringify(getTheme().tables))})`
    },
    configureServer(server) {
      server.middlewares.use(`/${FOLDER}`, (request, response, next) => {
        const name = /^\/([\w.-]+)\.svg$/.exec(request.url ?? '')?.[1]
        // Only names from the tables are served. Other requests go on to the next handler.
        if (!name || !getTheme().names.has(name)) return next()
        response.setHeader('content-type', 'image/svg+xml').end(readIcon(name))
      })
    },
    generateBundle() {
      for (const name of getTheme().names) {
        // Uses fileName, which adds no hash, so the client can build the path from the icon's
        // name.
        this.emitFile({ type: 'asset', fileName: `${FOLDER}${name}.svg`, source: readIcon(name) })
      }
    },
  }
}

/** Reads the icon theme, except for open folders and light variants. Names are looked up in lower case. */
function readTheme(root: string) {
  const manifest = JSON.parse(readFileSync(join(root, 'dist/material-icons.json'), 'utf8')) as Manifest
  // These two are in the set from the start, so they are emitted even if no table refers to them.
  const names = new Set(['file', 'folder'])
  const toIconNames = (table: Record<string, string>) =>
    Object.entries(table).map(([key, id]): [string, string] => {
      // Takes the name from the icon's path, as in `icons/git.svg` to `git`, because it may differ
      // from the id. An id without a definition gets the `file` icon.
      const name = /\/([^/]+)\.svg$/.exec(manifest.iconDefinitions[id]?.iconPath ?? '')?.[1] ?? 'file'
      names.add(name)
      return [key.toLowerCase(), name]
    })
  const tables = Object.fromEntries(
    TABLES.map((table) => [table, Object.fromEntries(toIconNames(manifest[table]))]),
  )
  return { tables, names }
}
