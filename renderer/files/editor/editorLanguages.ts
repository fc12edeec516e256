/**
 * Maps a file's path to the language ID that the code editor uses for highlighting. The table is
 * written by language and turned into a map by extension once, when the module loads.
 */
const EXTENSIONS_BY_LANGUAGE = {
  typescript: 'ts tsx mts cts',
  javascript: 'js jsx mjs cjs json5',
  json: 'json jsonc',
  markdown: 'md mdx',
  html: 'html htm vue svelte',
  css: 'css',
  scss: 'scss',
  less: 'less',
  yaml: 'yaml yml',
  ini: 'toml ini conf cfg env',
  xml: 'xml svg',
  shell: 'sh bash zsh fish',
  powershell: 'ps1 psm1',
  python: 'py',
  ruby: 'rb',
  rust: 'rs',
  go: 'go',
  java: 'java',
  kotlin: 'kt kts',
  c: 'c h',
  cpp: 'cpp cc cxx hpp',
  csharp: 'cs',
  swift: 'swift',
  sql: 'sql',
  lua: 'lua',
  r: 'r',
  dart: 'dart',
  php: 'php',
  graphql: 'graphql gql',
  dockerfile: 'dockerfile',
  makefile: 'makefile',
  ignore: 'gitignore',
}

const EDITOR_LANGUAGE_BY_EXTENSION = new Map(
  Object.entries(EXTENSIONS_BY_LANGUAGE).flatMap(([language, extensions]) =>
    extensions.split(' ').map((extension) => [extension, language] as const),
  ),
)

/**
 * For example, 'src/App.TSX' gives 'tsx' and so 'typescript', and '.gitignore' gives 'ignore'.
 * Without the check for a dot, a file named just 'go' would count as Go code.
 */
export function editorLanguageForPath(path: string): string {
  const name = path.slice(path.lastIndexOf('/') + 1).toLowerCase()
  if (name === 'dockerfile' || name === 'makefile') return name
  return (
    (name.includes('.') && EDITOR_LANGUAGE_BY_EXTENSION.get(name.slice(name.lastIndexOf('.') + 1))) ||
    'plaintext'
  )
}
