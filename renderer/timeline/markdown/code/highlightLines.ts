/*
 * Turns source code into one HTML string per line with Shiki. `highlightLines` gets the shared
 * highlighter, which loads a grammar when its language is first needed. It then tokenizes only
 * what follows the finished lines it finds in `recent`, and `lineHtml` turns the tokens of each
 * line into coloured spans. The highlighter and `recent` outlive a call, so that a block that
 * grows from call to call is not highlighted from its start each time.
 */
import { createHighlighterCore, type GrammarState, type HighlighterCore, type ThemedToken } from 'shiki/core'
import { createJavaScriptRegexEngine } from 'shiki/engine/javascript'
import { escapeHtml } from './escapeHtml.ts'
import type { HighlightLanguage } from './languages.ts'

const GRAMMARS = {
  json: () => import('shiki/langs/json.mjs'),
  jsonc: () => import('shiki/langs/jsonc.mjs'),
  javascript: () => import('shiki/langs/javascript.mjs'),
  typescript: () => import('shiki/langs/typescript.mjs'),
  tsx: () => import('shiki/langs/tsx.mjs'),
  jsx: () => import('shiki/langs/jsx.mjs'),
  python: () => import('shiki/langs/python.mjs'),
  bash: () => import('shiki/langs/shellscript.mjs'),
  yaml: () => import('shiki/langs/yaml.mjs'),
  html: () => import('shiki/langs/html.mjs'),
  css: () => import('shiki/langs/css.mjs'),
  go: () => import('shiki/langs/go.mjs'),
  rust: () => import('shiki/langs/rust.mjs'),
  markdown: () => import('shiki/langs/markdown.mjs'),
  sql: () => import('shiki/langs/sql.mjs'),
  diff: () => import('shiki/langs/diff.mjs'),
} satisfies Record<HighlightLanguage, unknown>

/**
 * Without a default colour, Shiki writes both colours as the variables `--shiki-light` and
 * `--shiki-dark`, which `lineHtml` reads.
 */
const OPTIONS = {
  themes: { light: 'github-light-default', dark: 'github-dark-default' },
  defaultColor: false,
  tokenizeMaxLineLength: 2000,
  // A high limit, because the first line of a language has to wait until its regular expressions are
  // compiled.
  tokenizeTimeLimit: 5000,
} as const

/**
 * Holds the promise and not its result, so that calls made during the creation share one
 * highlighter.
 */
let creation: Promise<HighlighterCore> | undefined

/**
 * The highlighted lines of a recent code block, and the grammar's state at their end. If the block grows,
 * highlighting continues from there.
 */
type Progress = { language: HighlightLanguage; text: string; lines: string[]; state?: GrammarState }
let recent: Progress[] = []

/** Returns the HTML of each line, for both the light and the dark theme. */
export async function highlightLines(text: string, language: HighlightLanguage): Promise<string[]> {
  const highlighter = await highlighterFor(language)
  const tokenize = (code: string, grammarState?: GrammarState) =>
    highlighter.codeToTokens(code, { ...OPTIONS, lang: language, grammarState })

  // A kept text ends with a line break, so a line that may still grow is never taken as finished.
  const known = recent.find((progress) => progress.language === language && text.startsWith(progress.text))
  let progress = known ?? { language, text: '', lines: [] }
  // For `a\nb` this is 2: `a\n` is finished and `b` is not. Without a line break it is 0.
  const end = text.lastIndexOf('\n') + 1
  if (end > progress.text.length) {
    // Leaves out the last line break, which would add an empty line. The state lets a comment
    // opened in earlier lines continue.
    const { tokens, grammarState } = tokenize(text.slice(progress.text.length, end - 1), progress.state)
    const lines = [...progress.lines, ...tokens.map(lineHtml)]
    progress = { language, text: text.slice(0, end), lines, state: grammarState }
    // Replaces the entry it continues, so that a growing block takes up one of the eight places.
    recent = [progress, ...recent.filter((other) => other !== known)].slice(0, 8)
  }
  return [...progress.lines, ...tokenize(text.slice(end), progress.state).tokens.map(lineHtml)]
}

async function highlighterFor(language: HighlightLanguage): Promise<HighlighterCore> {
  creation ??= createHighlighterCore({
    themes: [import('shiki/themes/github-light-default.mjs'), import('shiki/themes/github-dark-default.mjs')],
    langs: [],
    engine: createJavaScriptRegexEngine({ forgiving: true }),
  }).catch((error: unknown) => {
    // Lets the next call try again instead of getting the same rejected promise.
    creation = undefined
    throw error
  })
  const highlighter = await creation
  if (!highlighter.getLoadedLanguages().includes(language)) {
    // Markdown may contain fenced code in any language, so it needs all grammars.
    await highlighter.loadLanguage(
      ...(language === 'markdown' ? Object.values(GRAMMARS) : [GRAMMARS[language]]),
    )
  }
  return highlighter
}

function lineHtml(tokens: ThemedToken[]): string {
  const runs: { color: string; text: string }[] = []
  for (const { content, htmlStyle: { '--shiki-light': light, '--shiki-dark': dark } = {} } of tokens) {
    const color = light && dark ? `light-dark(${light},${dark})` : 'inherit'
    const last = runs.at(-1)
    // Blank text shows no text colour, so it joins the run before it and saves a span.
    if (last && (last.color === color || content.trim() === '')) last.text += content
    else runs.push({ color, text: content })
  }
  return runs.map(({ color, text }) => `<span style="color:${color}">${escapeHtml(text)}</span>`).join('')
}
