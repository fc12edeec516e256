const ALIASES = {
  json: 'json5 jsonl ndjson',
  jsonc: '',
  javascript: 'js mjs cjs node',
  typescript: 'ts mts cts',
  tsx: 'typescriptreact',
  jsx: 'javascriptreact',
  python: 'py python3',
  bash: 'sh zsh shell shellscript console',
  yaml: 'yml',
  html: 'htm xml svg vue svelte',
  css: 'scss less',
  go: 'golang',
  rust: 'rs',
  markdown: 'md mdx',
  sql: 'postgresql mysql sqlite',
  diff: 'patch',
}

export type HighlightLanguage = keyof typeof ALIASES

const languages = new Map(
  Object.entries(ALIASES).flatMap(([language, aliases]) =>
    `${language} ${aliases}`
      .trim()
      .split(' ')
      .map((name) => [name, language as HighlightLanguage] as const),
  ),
)

/**
 * Returns the language for the name at the start of a fenced code block. Undefined if its code isn't
 * highlighted.
 */
export const highlightLanguageOf = (name: string): HighlightLanguage | undefined =>
  languages.get(name.toLowerCase())
