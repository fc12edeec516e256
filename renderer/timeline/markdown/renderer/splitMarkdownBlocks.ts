import { Lexer, type Tokens } from 'marked'
import { nestingSteps } from './htmlNesting.ts'
import { ParserBudgetError } from './parserBudget.ts'

/**
 * A table with more cells than this is shown as plain text. Rendering time grows with the number of cells,
 * and blocks the window.
 */
const MAX_TABLE_CELLS = 4000
/** Limits the number of blocks, because each takes time to render, however short it is. */
const MAX_BLOCKS = 2000

/**
 * Splits a text into blocks that can be parsed separately, so that only the last block of a growing text is
 * parsed again.
 */
export function splitMarkdownBlocks(markdown: string): string[] {
  // Don't split a text that defines footnotes, because a footnote must be parsed together with the mark that
  // refers to it. A mark without a definition is plain text, maybe a pattern such as [^a-z].
  if (/^[ >]*\[\^[\w-]{1,200}\]:/m.test(markdown)) return [markdown]
  const text = markdown.replace(/\r\n?/g, '\n')
  // The lexer only finds the blocks, because parsing their content would be most of the work.
  const lexer = new Lexer({ gfm: true })
  const tokens = lexer.blockTokens(text, [])
  if (Object.keys(lexer.tokens.links).length > 0) return [text]

  if (tokens.length > 2 * MAX_BLOCKS) throw new ParserBudgetError()
  const blocks: string[] = []
  let openTag = { name: '', depth: 0 }
  let isMathOpen = false
  for (const token of tokens) {
    const { type } = token
    const raw = type === 'table' && isVast(token as Tokens.Table) ? asWritten(token.raw) : token.raw
    const continues = blocks.length > 0 && (openTag.depth > 0 || isMathOpen || type === 'space')
    if (continues) blocks[blocks.length - 1] += raw
    else blocks.push(raw)

    if (openTag.depth > 0 || type === 'html') {
      const steps = nestingSteps(raw)
      if (openTag.depth <= 0) openTag = { name: steps[0]?.name ?? '', depth: 0 }
      for (const { name, step } of steps) if (name === openTag.name) openTag.depth += step
    } else if (type !== 'code' && raw.split('$$').length % 2 === 0) {
      isMathOpen = !isMathOpen
    }
  }
  return blocks
}

const isVast = ({ header, rows }: Tokens.Table) => header.length * (rows.length + 1) > MAX_TABLE_CELLS

function asWritten(text: string): string {
  const longestRun = Math.max(2, ...(text.match(/`+/g) ?? []).map((run) => run.length))
  const fence = '`'.repeat(longestRun + 1)
  return `${fence}\n${text.trimEnd()}\n${fence}\n`
}
