/*
 * Prepares a run's final message for display: summaryLine flattens its Markdown for list rows, and
 * RunSummary renders it in full. Both translate known messages first.
 */
import { translateKnownMessage } from '../../../frame/text/knownMessages.ts'
import { LateDocumentMarkdown } from '../../../timeline/markdown/LateDocumentMarkdown.tsx'
import { withoutInlineMarks } from '../../../timeline/markdown/text/inlineMarks.ts'
import { repairLinksToFiles } from '../../../timeline/markdown/text/repairs.ts'

const FORMAT_ONLY = /^(?:\|.*\||```.*|[-*_]{3,})$/
const HEADING_OR_ITEM = /^(#{1,6}|[-*]) +/
/**
 * After “fine:” the next block follows with a space; after “Brief” it gets “ · ”.
 */
const ENDS_BY_ITSELF = /[.,:;!?…。，、：；！？]$/

/** Returns the final message of the agent or host on a single line. Headings and list items are separated. */
export function summaryLine(summary: string): string {
  const blocks: string[] = []
  // Whether the next unmarked line still belongs to the last block.
  let goesOn = false
  for (const line of translateKnownMessage(summary)
    .split('\n')
    .map((each) => each.trim())) {
    const mark = HEADING_OR_ITEM.exec(line)
    const text = line
      .replace(HEADING_OR_ITEM, '')
      .replace(/!?\[([^\][]+)\]\((?:[^\s()]+|[^\s()]*[/\\][^()]*)\)/g, '$1')
    const isText = text !== '' && !FORMAT_ONLY.test(line)
    if (isText && goesOn && !mark) blocks.push(`${blocks.pop()} ${text}`)
    else if (isText) blocks.push(text)
    // A list item can continue on the next line, but a heading can't. An empty or format-only line
    // ends the block too.
    goesOn = isText && !mark?.[1]?.startsWith('#')
  }
  return blocks
    .map(withoutInlineMarks)
    .reduce((all, next) => (all ? all + (ENDS_BY_ITSELF.test(all) ? ' ' : ' · ') + next : next), '')
}

export function RunSummary({ text }: { text: string }) {
  return (
    <div className="min-w-0 wrap-anywhere select-text">
      <LateDocumentMarkdown text={repairLinksToFiles(translateKnownMessage(text))} />
    </div>
  )
}
