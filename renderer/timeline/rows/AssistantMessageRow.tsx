/*
 * Draws one assistant message with its text, attached videos, other files and images, a loader
 * while there is nothing to show, and a strip of actions below. The row takes the text and
 * attachments from the item on each render, and hands the same text to the body and to the strip.
 * The strip reads the turn's state from the app store and decides from it whether it takes space
 * at all and which of its parts appear. A message can therefore change from streaming to answered
 * without its parent passing anything but a new item and `isTurnActive`.
 */
import { useMemo } from 'react'
import { useShallow } from 'zustand/react/shallow'
import { Moment } from '../../frame/controls/Moment.tsx'
import { PixelLoader } from '../../frame/controls/PixelLoader.tsx'
import { useTextMemo } from '../../frame/text/memo.ts'
import { t } from '../../frame/text/t.ts'
import { useAppStore } from '../../state/app/store.ts'
import {
  assistantItemText,
  isReplyFormOnlyMessage,
} from '../../state/conversation/projection/assistantText.ts'
import { itemTurnInfo } from '../../state/conversation/projection/finalAnswers.ts'
import { itemPayloadOfType } from '../../state/conversation/projection/itemPayload.ts'
import { isVideoSource } from '../../state/conversation/projection/videos.ts'
import type { RuntimeItem } from '../../state/conversation/items/types.ts'
import { useItemMarkdownContext } from '../ItemMarkdownContext.ts'
import { CopyButton } from '../markdown/CopyButton.tsx'
import { MessagePlaceContext } from '../markdown/chips/pathNamedBefore.ts'
import { LocalFileLinkChip } from '../markdown/FilePathChip.tsx'
import { ChatVideoCard } from '../media/cards/ChatVideoCard.tsx'
import { messageImages } from '../media/collection/collectThreadMedia.ts'
import { ImageMosaic } from '../visuals/ImageMosaic.tsx'
import { AssistantTextBody } from './AssistantTextBody.tsx'
import { ForkFromTurnButton } from './ForkFromTurnButton.tsx'
import { elapsedText } from './liveStatus.tsx'

type Props = { threadId: string; item: RuntimeItem; isTurnActive: boolean }

export function AssistantMessageRow(props: Props) {
  const { threadId, item } = props
  const context = useItemMarkdownContext()
  // Keeps the context value the same object while both ids stay the same. An inline object would
  // be new on each render and would make the readers of the context render again with each
  // streamed word.
  const place = useMemo(() => ({ threadId, itemId: item.id }), [threadId, item.id])
  const text = assistantItemText(item)
  const { payload } = item
  // Use `payload` as the dependency, because `item` is a new object after each streamed word.
  const images = useTextMemo(
    () => messageImages({ type: 'assistant_message', payload } as RuntimeItem, context ?? {}),
    [payload, context],
  )
  // The result is an empty list when the item has no payload of this type, so the code below can
  // use `attached` without checks.
  const attached =
    itemPayloadOfType(item, 'assistant_message')?.content.filter((part) => part.kind === 'file') ?? []
  const videos = attached.filter(({ path, mimeType }) => isVideoSource(path, mimeType))
  // `includes` compares the parts by identity, and both lists come from `attached`, so each file
  // is shown once: either as a video card or as a chip.
  const files = attached.filter((part) => !videos.includes(part))
  // Any text, image or attachment ends the waiting state, and so does completion. A completed
  // message without content shows no loader.
  const isWaiting = item.state !== 'completed' && !text && images.length + attached.length === 0
  return (
    <div data-assistant-message="true" className="flex min-w-0 flex-col gap-3">
      {text && !isReplyFormOnlyMessage(item, text) && (
        <MessagePlaceContext value={place}>
          <AssistantTextBody {...props} text={text} />
        </MessagePlaceContext>
      )}
      {videos.map(({ path, name, mimeType }) => (
        <ChatVideoCard key={path} src={path} name={name} mimeType={mimeType} />
      ))}
      {files.length > 0 && (
        <div className="flex flex-wrap gap-1.5">
          {files.map(({ path, name, mimeType }) => (
            <LocalFileLinkChip key={path} src={path} name={name} mimeType={mimeType} />
          ))}
        </div>
      )}
      <ImageMosaic sources={images} />
      {isWaiting && <PixelLoader size="xxs" />}
      <ActionStrip {...props} text={text} />
    </div>
  )
}

/**
 * The line below an answer, with its duration, its time and its buttons. Takes its space as soon as the
 * message may be the turn's answer, so that nothing moves when the turn ends.
 */
function ActionStrip({ threadId, item, isTurnActive, text }: Props & { text: string }) {
  // The shallow comparison keeps the strip from rendering again when the selector returns a new
  // object whose fields have the same values.
  const turn = useAppStore(useShallow((state) => itemTurnInfo(state, threadId, item, isTurnActive)))
  const { finalAnswerStatus, completedTurnStartedAt: startedAt, completedTurnEndedAt: endedAt } = turn
  // The strip needs either text that may be the answer, or a completed turn to describe. With a
  // `startedAt` it stays even if the text is empty, and can then show the duration and the fork
  // button but no copy button.
  if ((finalAnswerStatus === 'none' || !text) && startedAt === undefined) return null
  const offersCopy = finalAnswerStatus === 'confirmed' && item.state === 'completed' && text !== ''
  // The latest answer keeps its buttons without the `quorvane-message-action-strip` class. The
  // strips of other messages carry it.
  const isPinned = offersCopy && turn.latestCompletedAnswerId === item.id
  // Either `false`, which renders nothing, or a date for the time label.
  const end = offersCopy && endedAt !== undefined && new Date(endedAt)
  const { completedTurnWaitedMs: waitedMs, completedTurnWasStopped: wasStopped } = turn
  // Compares with undefined because 0 is a valid time. For example, a start of 10000, an end of
  // 75500 and 5000 ms of waiting leave 60500 ms, which counts as 60 seconds. Below one second
  // `elapsedText` returns undefined, and the span is left out.
  const elapsed =
    startedAt !== undefined &&
    endedAt !== undefined &&
    elapsedText({ startedAt, endedAt, waitedMs, wasStopped })
  return (
    <div className="-mt-2 flex h-control items-center gap-3">
      {elapsed && <span className="text-chat-meta text-muted tabular-nums">{elapsed}</span>}
      {/* Not selectable, because a selection over several messages would copy hidden times. */}
      <div className={`flex items-center select-none ${isPinned ? '' : 'quorvane-message-action-strip'}`}>
        {offersCopy && <CopyButton text={text} label={t('Copy message')} className="-ms-1" />}
        {startedAt !== undefined && (
          <ForkFromTurnButton
            threadId={threadId}
            itemId={item.id}
            startedAt={startedAt}
            alwaysVisible={isPinned}
          />
        )}
        {end && <Moment time={end} className="ms-1.5" />}
      </div>
    </div>
  )
}
