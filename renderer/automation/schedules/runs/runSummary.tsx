import { translateKnownMessage } from '../../../frame/text/knownMessages.ts'
import { LateDocumentMarkdown } from '../../../timeline/markdown/LateDocumentMarkdown.tsx'
import { withoutInlineMarks } from '../../../timeline/markdown/text/inlineMarks.ts'

/** What the agent said last, or the host in its place, for a row of a list. */
export const summaryLine = (summary: string): string =>
  withoutInlineMarks(
    translateKnownMessage(summary)
      .replace(/^(?:#{1,6}|[-*]) +|^\|.*\|$|^```.*$/gm, '')
      .replace(/!?\[([^\][]+)\]\([^\s()]+\)/g, '$1'),
  )

export function RunSummary({ text }: { text: string }) {
  return (
    <div className="min-w-0 wrap-anywhere select-text">
      <LateDocumentMarkdown text={translateKnownMessage(text)} />
    </div>
  )
}
