import { readFence } from './fences.ts'

/** A link whose address hasn't completely arrived. Matches neither an unchecked checkbox nor a footnote. */
const OPEN_LINK = /(^|[\s(*_])!?\[([^\][^\s][^\][\n]*)(?:\](?:\((?:(?:[^\s()]|\([^\s()]*\))*|[^()\n]*))?)?$/
const LINE_START = /^[\s>|]*(?:[-*+] |\d+[.)] |#{1,6} )?$/

/**
 * Closes open markup in the last block of a growing answer, so that its text doesn't change its look when the
 * closing mark arrives. Marks that may be plain text stay as they are, as in `**argv`, `*args` and
 * `_layout.tsx`.
 */
export function completeGrowingBlock(block: string): string {
  if (readFence(block)) return block
  if (/^\s*\$\$[^$]+$/.test(block)) return `${block.trimEnd()}\n$$`
  const start = block.lastIndexOf('\n') + 1
  const [before, line] = [block.slice(0, start), block.slice(start)]
  // Leave out the dash of a new list item for now. Below a line of text, it would turn that line into a
  // heading.
  if (before && /^\s*(?:-{1,2}|=+)$/.test(line)) return before
  return closeDetails(before + completeLine(line))
}

function completeLine(line: string): string {
  const withoutCode = line.replace(/(?<!`)(`+)(?!`).*?(?<!`)\1(?!`)/g, (code) => '.'.repeat(code.length))
  const tick = withoutCode.indexOf('`')
  if (tick >= 0) {
    const [ticks] = /`+/.exec(withoutCode.slice(tick))!
    return line.length === tick + ticks.length ? line.slice(0, tick) : line + ticks
  }
  if (/(?:^|[\s([{"'])\*{1,2}$/.test(line)) return line.replace(/\*+$/, '')
  const text = line.replace(OPEN_LINK, '$1$2')
  const marks = [...withoutCode.matchAll(/\*\*/g)]
  const opening = marks.length % 2 === 1 ? marks.at(-1)!.index : -1
  if (opening < 0) return text
  const isPlain =
    LINE_START.test(line.slice(0, opening)) || /^[\s(+/]\*\*\p{Lu}/u.test(line.slice(opening - 1))
  return isPlain ? `${text.replace(/[\s*]+$/, '')}**` : text
}

function closeDetails(block: string): string {
  if (!block.includes('<details')) return block
  const missing = block.split(/<details\b/).length - block.split('</details>').length
  return missing > 0 ? `${block}\n\n${'</details>'.repeat(missing)}` : block
}
