import { Suspense } from 'react'
import { translateKnownMessage } from '../../../frame/text/knownMessages.ts'
import { createDeferredComponent } from '../../../shell/deferred/createDeferredComponent.tsx'
import { withoutInlineMarks } from '../../../timeline/markdown/text/inlineMarks.ts'

const DocumentMarkdown = createDeferredComponent(
  async () => (await import('../../../timeline/markdown/DocumentMarkdown.tsx')).DocumentMarkdown,
)

/** What the agent said last, or the host in its place, for a row of a list. */
export const summaryLine = (summary: string): string =>
  withoutInlineMarks(
    translateKnownMessage(summary)
      .replace(/^(?:#{1,6}|[-*]) +|^\|.*\|$|^```.*$/gm, '')
      .replace(/!?\[([^\][]+)\]\([^\s()]+\)/g, '$1'),
  )

export function RunSummary({ text }: { text: string }) {
  const summary = translateKnownMessage(text)
  return (
    <div className="min-w-0 wrap-anywhere select-text">
      <Suspense fallback={<p className="whitespace-pre-wrap">{summary}</p>}>
        <DocumentMarkdown content={summary} keepsLineBreaks />
      </Suspense>
    </div>
  )
}
