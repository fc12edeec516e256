import { createElement } from 'react'
import { renderToStaticMarkup } from 'react-dom/server'
import { expect, it } from 'vitest'
import { readableText } from '../../forge/pull-requests/overlay/timeline/readableText.ts'
import { scanMarkdownLinks } from '../media/collection/scanMarkdownLinks.ts'
import { InlineMarkdown } from './InlineMarkdown.tsx'
import { ItemMarkdownInner } from './ItemMarkdownInner.tsx'
import { completeGrowingBlock } from './text/completeGrowingBlock.ts'

/*
 * Agents may send any text, and none may block the window. Set `QUORVANE_SEED` to test other random texts,
 * and `QUORVANE_TEXTS` to test more of them.
 */

const PIECES =
  '* _ ** ` `` ``` [ ] ( ) ]( ![ < > <a </a> <b> - 1. | |- a \\ ~ ~~ $ $$ & # = " \' https:// @ . / src/a.ts { } ^ [^a] [a]: --- <!-- --> <details> : 0 é 😀'
    .split(' ')
    .concat(' ', '\n', '\n\n', '    ', '\t', '- ', '> ', '# ', '1. ')
const LENGTH = 60_000
/**
 * The limit for each step with one text, on a busy machine. Without the time limit for the parser, the first
 * text would take longer.
 */
const LONGEST_MS = 15_000

let seed = Number(process.env.QUORVANE_SEED ?? 7)
const random = (below: number) => (seed = (seed * 48_271) % 2_147_483_647) % below
const anyPart = () => Array.from({ length: 1 + random(4) }, () => PIECES[random(PIECES.length)]).join('')

it.each(['*a_', '[a](', ...Array.from({ length: Number(process.env.QUORVANE_TEXTS ?? 2) }, anyPart)])(
  'renders a long text made of %j within the time limit',
  (part) => {
    const text = part.repeat(LENGTH / part.length)
    const works = {
      draw: () => renderToStaticMarkup(createElement(ItemMarkdownInner, { text })),
      drawLine: () => renderToStaticMarkup(createElement(InlineMarkdown, { text })),
      findLinks: () => scanMarkdownLinks(text),
      read: () => readableText(text),
      complete: () => completeGrowingBlock(text),
    }
    for (const [name, work] of Object.entries(works)) {
      const start = performance.now()
      try {
        work()
      } catch {
        // A failure is fine, because the text is then shown as it was written.
      }
      expect(performance.now() - start, name).toBeLessThan(LONGEST_MS)
    }
  },
  300_000,
)
