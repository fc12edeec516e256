import { Suspense, useMemo } from 'react'
import { createDeferredComponent } from '../../shell/deferred/createDeferredComponent.tsx'
import type { RuntimeItem } from '../../state/conversation/items/types.ts'
import { useItemMarkdownContext } from '../ItemMarkdownContext.ts'
import { textMatchOffsets } from '../../contracts/helpers/textMatches.ts'
import { useChatFindStore } from '../../shell/find/useChatFindStore.ts'
import { LongTextBody } from '../markdown/LongTextBody.tsx'
import { splitAssistantText, type AssistantTextSegment } from '../visuals/splitAssistantText.ts'

/** The maximum number of HTML pages that run in a message. */
const MAX_HTML_VISUALS = 4
const MAX_NATIVE_VISUALS = 6

const HtmlVisual = createDeferredComponent(async () => (await import('../visuals/HtmlVisual.tsx')).HtmlVisual)
const HtmlFileVisual = createDeferredComponent(
  async () => (await import('../visuals/HtmlFileVisual.tsx')).HtmlFileVisual,
)
const NativeVisual = createDeferredComponent(
  async () => (await import('../visuals/native/NativeVisual.tsx')).NativeVisual,
)

type Props = { threadId: string; item: RuntimeItem; text: string; isTurnActive: boolean }

/** The text of an answer, with the charts, pages and other visuals that it contains. */
export function AssistantTextBody({ threadId, item, text, isTurnActive }: Props) {
  const isStreaming = item.state !== 'completed'
  const splitFileReferences = useItemMarkdownContext()?.splitHtmlVisualFileReferences
  const segments = useMemo((): AssistantTextSegment[] => {
    // Don't look for visuals if the middle of the text was left out. The opening mark of one visual could
    // then be matched with the closing mark of another.
    if (text.includes('[... quorvane elided ')) return [{ kind: 'markdown', text }]
    return splitAssistantText(text).flatMap((segment): AssistantTextSegment[] =>
      segment.kind === 'markdown' && !isStreaming && splitFileReferences
        ? splitFileReferences(segment.text)
        : [segment],
    )
  }, [text, isStreaming, splitFileReferences])
  const revealKey = item.observedLive && isTurnActive ? `${threadId}\0${item.id}` : undefined

  const occurrence = useChatFindStore(({ found }) =>
    found?.itemId === item.id ? found.occurrence : undefined,
  )
  const foundAt = useMemo(() => placeOfMatch(segments, occurrence), [segments, occurrence])

  return segments.map((segment, index) => {
    if (segment.kind === 'markdown') {
      return (
        segment.text.trim() && (
          <LongTextBody
            key={index}
            text={segment.text}
            isStreaming={isStreaming}
            initialRevealKey={revealKey}
            foundAt={foundAt?.segment === segment ? foundAt.offset : undefined}
          />
        )
      )
    }
    const isNative = segment.kind === 'native'
    const ordinal = segments
      .slice(0, index)
      .filter(({ kind }) => kind !== 'markdown' && (kind === 'native') === isNative).length
    const limited = ordinal >= (isNative ? MAX_NATIVE_VISUALS : MAX_HTML_VISUALS)
    if (segment.kind === 'html-file') {
      return (
        <Suspense key={index}>
          <HtmlFileVisual path={segment.path} title={segment.title} limited={limited} />
        </Suspense>
      )
    }
    const props = {
      ...segment,
      complete: segment.complete && !isStreaming,
      isStreaming: isStreaming && isTurnActive,
      limited,
    }
    return (
      <Suspense key={index}>
        {isNative ? (
          <NativeVisual {...props} threadId={threadId} itemId={item.id} ordinal={ordinal} />
        ) : (
          <HtmlVisual {...props} />
        )}
      </Suspense>
    )
  })
}

/**
 * Returns the position of the current search match. If the text is too long to render as a whole, the part
 * that begins there is shown.
 */
function placeOfMatch(segments: readonly AssistantTextSegment[], occurrence: number | undefined) {
  if (occurrence === undefined) return undefined
  const { query, caseSensitive } = useChatFindStore.getState()
  const places = segments.flatMap((segment) =>
    segment.kind === 'markdown'
      ? textMatchOffsets(segment.text, query, caseSensitive).map((offset) => ({ segment, offset }))
      : [],
  )
  return places[occurrence] ?? places.at(-1)
}
