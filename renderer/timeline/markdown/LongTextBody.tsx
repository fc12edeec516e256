import { useCallback, useState, useSyncExternalStore } from 'react'
import { Button } from '../../frame/controls/Button.tsx'
import { t } from '../../frame/text/t.ts'
import { useChatFollowController } from '../scroll/chatFollowController.ts'
import { StreamingMarkdownText } from './StreamingMarkdownText.tsx'
import {
  isLongPlainText,
  tailWindow,
  windowFrom,
  WINDOWED_TEXT_THRESHOLD,
  type LongTextWindow,
} from './text/plainText.ts'

type Props = {
  text: string
  isStreaming: boolean
  initialRevealKey?: string
  /** The position of a search match in the text. */
  foundAt?: number
}

/**
 * Renders Markdown, unless the text is too long. Then it shows the end as plain text, with a button for
 * earlier parts.
 */
export function LongTextBody(props: Props) {
  const { text, isStreaming } = props
  return text.length >= WINDOWED_TEXT_THRESHOLD || isLongPlainText(text) ? (
    <WindowedPlainText text={text} isStreaming={isStreaming} foundAt={props.foundAt} />
  ) : (
    <StreamingMarkdownText {...props} />
  )
}

function WindowedPlainText({ text, isStreaming, foundAt }: Props) {
  const { shown, isBrowsingEarlier, showEarlier, showLatest } = useWindowedLongText(
    text,
    isStreaming,
    foundAt,
  )
  return (
    <div>
      <div
        dir="auto"
        data-begins-at-match={shown.start === foundAt || undefined}
        className="wrap-anywhere whitespace-pre-wrap"
      >
        {shown.text}
      </div>
      <div className="mt-2 flex gap-1 empty:hidden">
        {shown.start > 0 && (
          <Button size="sm" variant="ghost" onPress={showEarlier}>
            {t('Show earlier')}
          </Button>
        )}
        {isBrowsingEarlier && (
          <Button size="sm" variant="ghost" onPress={showLatest}>
            {t('Back to latest')}
          </Button>
        )}
      </div>
    </div>
  )
}

/**
 * The part of a long text that stays shown while the text grows. It is either an `earlier` part that the user
 * has opened, or the former end of the text, if the user has scrolled away from the end (`pinned`).
 */
type HeldWindow = LongTextWindow & { reason: 'earlier' | 'pinned' }

function useWindowedLongText(text: string, isStreaming: boolean, foundAt: number | undefined) {
  const follow = useChatFollowController()
  const isFollowing = useSyncExternalStore(
    useCallback((listener) => follow?.subscribe(listener) ?? (() => undefined), [follow]),
    () => follow?.isFollowing() ?? true,
  )
  const [held, hold] = useState<HeldWindow>()
  const [shownMatch, setShownMatch] = useState<number>()
  if (foundAt !== shownMatch) {
    setShownMatch(foundAt)
    if (foundAt !== undefined) hold({ ...windowFrom(text, foundAt), reason: 'earlier' })
  }
  const shown = held ?? tailWindow(text, text.length)
  if (!held) {
    if (isStreaming && !isFollowing) hold({ ...shown, reason: 'pinned' })
  } else if (!text.startsWith(held.text, held.start) || (held.reason === 'pinned' && isFollowing)) {
    hold(undefined)
  }
  return {
    shown,
    isBrowsingEarlier: held?.reason === 'earlier',
    showEarlier: () => hold({ ...tailWindow(text, shown.start), reason: 'earlier' }),
    showLatest: () => hold(undefined),
  }
}
