/*
 * Draws a text as plain text on request, and otherwise as Markdown with code that is loaded on
 * demand. Until that code has arrived, Suspense shows the text unparsed but with its links. If
 * rendering the Markdown throws, the boundary shows the same plain view that `plainText` selects.
 */
import { Suspense } from 'react'
import { memo } from '../../frame/text/memo.ts'
import { FallbackBoundary } from '../../frame/controls/FallbackBoundary.tsx'
import { DeferredItemMarkdownInner } from '../../shell/deferred/deferredFeatures.ts'
import { useItemMarkdownContext } from '../ItemMarkdownContext.ts'
import { ChunkedPlainText } from './ChunkedPlainText.tsx'
import { PlainTextWithLinks } from './PlainTextWithLinks.tsx'

const AS_WRITTEN = 'wrap-anywhere whitespace-pre-wrap'

export const MarkdownOrPlainText = memo(function MarkdownOrPlainText({
  text,
  plainText = false,
  isGrowing,
}: {
  text: string
  plainText?: boolean
  isGrowing?: boolean
}) {
  if (plainText) return <ChunkedPlainText text={text} />
  return (
    <FallbackBoundary resetKey={text} fallback={<ChunkedPlainText text={text} />}>
      <Suspense fallback={<PlainTextWithChips text={text} />}>
        <DeferredItemMarkdownInner text={text} isGrowing={isGrowing} />
      </Suspense>
    </FallbackBoundary>
  )
})

/**
 * Shown while the Markdown code loads. It takes up the text's space immediately, but the text only becomes
 * visible if loading takes longer than a second.
 */
function PlainTextWithChips({ text }: { text: string }) {
  // Without a surrounding context there is no formatter, and the text is then shown unchanged. The
  // empty object keeps the destructuring from throwing.
  const { formatTranscriptMarkdown } = useItemMarkdownContext() ?? {}
  return (
    <div dir="auto" className={`${AS_WRITTEN} appears-late [animation-delay:1s]`}>
      <PlainTextWithLinks text={formatTranscriptMarkdown?.(text) ?? text} />
    </div>
  )
}
