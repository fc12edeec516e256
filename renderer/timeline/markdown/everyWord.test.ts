import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { Parser } from 'htmlparser2'
import { createElement, type ReactElement } from 'react'
import { renderToStaticMarkup } from 'react-dom/server'
import { beforeAll, describe, expect, it, vi } from 'vitest'
import { cleanTerminalText } from '../../state/conversation/projection/cleanTerminalText.ts'
import { CommandOutputViewport } from '../CommandOutputViewport.tsx'
import { UserText } from '../rows/userMessage/UserText.tsx'
import { DocumentMarkdown } from './DocumentMarkdown.tsx'
import { ItemMarkdownInner } from './ItemMarkdownInner.tsx'

/*
 * Checks that every word of a message can be read, whatever the message contains. The texts are documentation
 * files of the installed packages, and lines of source code that aren't marked as code. Each run takes a
 * sample, and `npm run test:texts` takes all.
 */

const ROOT = join(import.meta.dirname, '../../..')
const takesAll = process.env.QUORVANE_ALL_TEXTS === '1'
/** A build machine uses the same seed on every run, so that a new failure comes from the tested change. */
const seed = Number(process.env.QUORVANE_TEXT_SEED) || (process.env.CI ? 7 : Math.floor(Math.random() * 1e9))
const MAX_LENGTH = 60_000

const SURFACES: [string, (text: string) => ReactElement][] = [
  ['an answer', (text) => createElement(ItemMarkdownInner, { text })],
  [
    'a comment on the forge',
    (content) => createElement(DocumentMarkdown, { content, keepsLineBreaks: true }),
  ],
  ["a user's message", (text) => createElement(UserText, { segments: [{ key: 'text', text }] })],
]

// Stops the clock. On a busy machine any text takes long, and the parser would give up.
beforeAll(() => void vi.spyOn(performance, 'now').mockReturnValue(0))

describe.each(SURFACES)(`every word can be read (QUORVANE_TEXT_SEED=${seed}) in %s`, (name, show) => {
  it('of documents', { timeout: 900_000 }, () => {
    const documents = filesIn('node_modules', /(?:^|\/)readme\.md$/i)
    for (const path of sample(documents, 25)) {
      const text = beginningOf(readFileSync(join(ROOT, path), 'utf8'))
      const remarks = name === 'an answer' ? /$^/g : /<!--[^]*?-->/g
      const shown = textOf(show(text))
      const missing = wordsOf(withoutMarkup(text.replace(remarks, ''))).filter(
        (word) => !shown.includes(word),
      )
      expect.soft(missing, path).toEqual([])
    }
  })

  it('of code, with all its special characters', { timeout: 900_000 }, () => {
    const sources = [
      // Tests contain Markdown on purpose.
      ...filesIn('renderer', /(?<!\.test)\.(?:tsx?|css)$/),
      ...filesIn('node_modules', /\.(?:py|sh|cc?|h|cs|php)$/),
    ]
    for (const path of sample(sources, 40)) {
      const lines = readFileSync(join(ROOT, path), 'utf8').split('\n').filter(isPlainCode)
      for (const line of pick(lines, 5)) {
        const written = `Look: ${line.trim()}`
        expect.soft(squeeze(textOf(show(written))), path).toBe(squeeze(written))
      }
    }
  })
})

/** Text as programs write it to a terminal: each word has a colour, and the rest of each line is erased. */
it(`every word of a command's output can be read (QUORVANE_TEXT_SEED=${seed})`, { timeout: 900_000 }, () => {
  for (const path of sample(filesIn('node_modules', /(?:^|\/)readme\.md$/i), 25)) {
    const text = beginningOf(readFileSync(join(ROOT, path), 'utf8')).replace(/[\0-\x08\x0b-\x1f\x7f]/g, '')
    const printed = text.replace(/[\p{L}\p{N}]+/gu, '\x1b[38;5;208m$&\x1b[0m').replaceAll('\n', '\x1b[K\r\n')
    const shown = textOf(createElement(CommandOutputViewport, { text: cleanTerminalText(printed) }))
    expect.soft(shown.trim() === text.trim(), path).toBe(true)
  }
})

const beginningOf = (text: string) =>
  text.length > MAX_LENGTH ? text.slice(0, text.lastIndexOf('\n\n', MAX_LENGTH)) : text

/**
 * Whether a line of code contains characters that Markdown uses as marks, but nothing that is clearly meant
 * as Markdown or rendered as a separate element, such as a link.
 */
const isPlainCode = (line: string) =>
  line.length < 200 &&
  /[*_<$\\[{~]/.test(line) &&
  !/`|<!--|:\/\/|www\.|@|&[a-z#\d]+;|<\/?[a-z\d]+(?:\s[^A-Z]*)?>|\\[^\p{L}\d]|\]\(|[*~_]{2}\w.*\w[*~_]{2}|(?<!\w)([*_])[a-z]+(?: [a-z]+)*\1(?!\w)/u.test(
    line,
  )

function textOf(element: ReactElement): string {
  let text = ''
  let formulaDepth = 0
  const parser = new Parser({
    onopentag(_name, { class: className = '', alt = '' }) {
      if (formulaDepth > 0 || className.includes('katex-html')) formulaDepth++
      text += alt
    },
    onclosetag: () => void (formulaDepth = Math.max(0, formulaDepth - 1)),
    ontext: (written) => void (text += formulaDepth > 0 ? '' : written),
  })
  parser.end(renderToStaticMarkup(element).replace(/<(?:\/?(?:p|li|td|th|h\d|summary|div|pre)|br)\b/g, ' $&'))
  return text
}

/** Removes what only the parser needs: link targets, languages, item numbers, tags and character entities. */
function withoutMarkup(text: string): string {
  return text
    .replace(/^[ >]*(```|~~~).*$/gm, '')
    .replace(/^ *\[[^\]\n]+\]:\s*\S+(?:\s+(?:"[^"]*"|'[^']*'|\([^)]*\)))?\s*$/gm, '')
    .replace(/\]\((?:<[^>\n]*>|[^()\s]*(?:\([^()\s]*\)[^()\s]*)*)(?:\s+(?:"[^"]*"|'[^']*'))?\s*\)/g, ']')
    .replace(/\]\[[^\]]*\]/g, ']')
    .replace(/^([ >]*(?:[-*+] )?) *\d+[.)] /gm, '$1')
    .replace(/\[x\]|\[\^[^\]]+\]/gi, '')
    .replace(/<\/?[a-z][^<>]*>/g, ' ')
    .replace(/&[a-z#\d]+;/gi, ' ')
}

const wordsOf = (text: string) => text.match(/[\p{L}\p{N}]+/gu) ?? []
const squeeze = (text: string) => text.replace(/\s+/g, '')

const filesIn = (folder: string, name: RegExp) =>
  readdirSync(join(ROOT, folder), { recursive: true, encoding: 'utf8' })
    .filter((path) => name.test(path.replaceAll('\\', '/')))
    .map((path) => join(folder, path))

const sample = <Item>(items: readonly Item[], count: number): Item[] =>
  pick(items, takesAll ? items.length : count)

function pick<Item>(items: readonly Item[], count: number): Item[] {
  if (items.length <= count) return [...items]
  const step = items.length / count
  return Array.from(
    { length: count },
    (_, index) => items[Math.floor(((seed % 1000) / 1000 + index) * step)]!,
  )
}
