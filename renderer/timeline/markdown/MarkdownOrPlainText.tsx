import { Suspense } from 'react'
import { memo } from '../../frame/text/memo.ts'
import { FallbackBoundary } from '../../frame/controls/FallbackBoundary.tsx'
import { DeferredItemMarkdownInner } from '../../frame/deferred/deferredFeatures.ts'
import { useItemMarkdownContext } from '../ItemMarkdownContext.ts'
import { PathRefChip } from './chips/PathRefChip.tsx'
import { LinkChip } from './LinkChip.tsx'
import { chunkPlainText, nestsTooDeep } from './text/plainText.ts'
import { segmentPlainText } from './text/segmentPlainText.ts'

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
  if (plainText || nestsTooDeep(text)) return <ChunkedPlainText text={text} />
  return (
    <FallbackBoundary resetKey={text} fallback={<ChunkedPlainText text={text} />}>
      <Suspense fallback={<PlainTextWithChips text={text} />}>
        <DeferredItemMarkdownInner text={text} isGrowing={isGrowing} />
      </Suspense>
    </FallbackBoundary>
  )
})

/** Only the chunks near the screen are laid out. */
function ChunkedPlainText({ text }: { text: string }) {
  return (
    <div className={AS_WRITTEN}>
      {chunkPlainText(text).map((chunk, index) => (
        <div key={index} className="[contain-intrinsic-size:auto_1200px] [content-visibility:auto]">
          {chunk}
        </div>
      ))}
    </div>
  )
}

function PlainTextWithChips({ text }: { text: string }) {
  const { formatTranscriptMarkdown, projectRootNames } = useItemMarkdownContext() ?? {}
  const segments = segmentPlainText(formatTranscriptMarkdown?.(text) ?? text, projectRootNames)
  return (
    <div className={AS_WRITTEN}>
      {segments.map((segment, index) => {
        if (segment.kind === 'text') return segment.value
        if (segment.kind !== 'url') return <PathRefChip key={index} reference={segment} />
        return (
          <LinkChip key={index} href={segment.href}>
            {segment.href}
          </LinkChip>
        )
      })}
    </div>
  )
}
