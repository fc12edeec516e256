import { useMemo } from 'react'
import { Moment } from '../../../frame/controls/Moment.tsx'
import { useLongPress } from '../../../frame/controls/useLongPress.ts'
import { t } from '../../../frame/text/t.ts'
import { extractSelectorPayloads } from '../../../frame/util/selectorBlocks.ts'
import { useCoarseInput, useCompactLayout } from '../../../runtime/values/viewport.ts'
import { useChatFindStore } from '../../../shell/find/useChatFindStore.ts'
import { useMessageActionStore } from '../../../shell/phone/useMessageActionStore.ts'
import { useAppStore } from '../../../state/app/store.ts'
import { selectAnchoredTurns } from '../../../state/conversation/projection/finalAnswers.ts'
import { itemPayloadOfType } from '../../../state/conversation/projection/itemPayload.ts'
import { projectThreadReplyForms } from '../../../state/conversation/projection/projectThreadReplyForms.ts'
import type { RuntimeItem } from '../../../state/conversation/items/types.ts'
import { CopyButton } from '../../markdown/CopyButton.tsx'
import { CheckpointRevertButton, type CheckpointRevertTarget } from '../../revert/CheckpointRevertButton.tsx'
import { ClampedText } from './ClampedText.tsx'
import { ownWords } from './ownWords.ts'
import { MessageAttachments } from './MessageAttachments.tsx'
import { buildUserMessageSegments, hasPromptChips, userMessagePlainText } from './promptChips.ts'
import { QuestionAnswersCard, USER_CARD } from './QuestionAnswersCard.tsx'
import { UnsentNote } from './UnsentNote.tsx'
import { UserText } from './UserText.tsx'
import { attachElementSelectors, userMessageAttachments } from './userMessageAttachments.ts'

/** Enough characters to fill the lines that a collapsed message shows. */
const BEGINNING_LENGTH = 3000
/**
 * Space beside a message for its buttons. In a narrow pane, the text also uses this space, and the buttons
 * cover the text while the pointer is over the message.
 */
const ROOM_FOR_ACTIONS = 'pe-33 pointer-fine:pe-[clamp(0.75rem,100%-22rem,8.25rem)]'

type Props = { threadId: string; item: RuntimeItem; checkpointRevert: CheckpointRevertTarget | null }

export function UserMessageItemRow(props: Props) {
  const answer = useAppStore((state) =>
    projectThreadReplyForms(state, props.threadId).answers.get(props.item.id),
  )
  if (answer)
    return <QuestionAnswersCard questions={answer.questions} checkpointRevert={props.checkpointRevert} />
  return <UserMessageRow {...props} />
}

function UserMessageRow({ threadId, item, checkpointRevert }: Props) {
  // On a phone, a long press opens the actions in a sheet. With a mouse, show them as buttons even in a
  // narrow window, because neither a mouse nor a keyboard could open that sheet.
  const [isCompact, isTouch] = [useCompactLayout(), useCoarseInput()]
  const isPhone = isCompact && isTouch
  const { text, segments, beginning, attachments } = useMemo(() => readMessage(item), [item])
  function openActions(): void {
    const requestRevert =
      checkpointRevert && (() => checkpointRevert.onRequestRevert(checkpointRevert.itemId))
    if (text || requestRevert) useMessageActionStore.getState().open({ text, requestRevert })
  }
  const isFound = useChatFindStore(({ found }) => found?.itemId === item.id)
  const longPress = useLongPress(isPhone ? openActions : undefined)
  if (!text && attachments.length === 0) return null
  return (
    <div
      data-user-message="true"
      className={`${USER_CARD} flex flex-col gap-2 ${isPhone ? 'select-none' : ROOM_FOR_ACTIONS}`}
      {...longPress}
    >
      {attachments.length > 0 && <MessageAttachments threadId={threadId} attachments={attachments} />}
      {text && (
        <ClampedText
          isFound={isFound}
          beginning={beginning.length > 0 && <UserText segments={beginning} isCut />}
        >
          <UserText segments={segments} />
        </ClampedText>
      )}
      <UnsentNote threadId={threadId} item={item} />
      {!isPhone && (
        <div className="quorvane-message-action-strip absolute end-1.5 top-1.5 flex items-center rounded-md bg-content-fill ps-1.5 select-none pointer-coarse:top-0.5">
          <SendTime threadId={threadId} itemId={item.id} />
          {checkpointRevert && <CheckpointRevertButton {...checkpointRevert} />}
          {text && <CopyButton text={text} label={t('Copy message')} />}
        </div>
      )}
    </div>
  )
}

function SendTime({ threadId, itemId }: { threadId: string; itemId: string }) {
  const sentAt = useAppStore((state) =>
    selectAnchoredTurns(state, threadId).startedAtByUserMessage.get(itemId),
  )
  return sentAt !== undefined && <Moment time={new Date(sentAt)} className="me-1" />
}

/** Returns what the user sees of a message. Elements that the user has picked on a web page are shown as pictures. */
function readMessage(item: RuntimeItem) {
  const sent = itemPayloadOfType(item, 'user_message')?.content ?? []
  const picks = extractSelectorPayloads(userMessagePlainText(sent))
  const content = sent.map((part, index) => {
    if (part.kind !== 'text') return part
    const text = ownWords(part.text)
    // Attachments are shown above the text. If one stood between two passages, the empty lines before and
    // after it would add up, so remove those after it.
    const [attachment] = userMessageAttachments(sent.slice(index - 1, index))
    const before = sent[index - 2]
    const isSetApart = attachment && before?.kind === 'text' && before.text.endsWith('\n\n')
    return { ...part, text: isSetApart ? text.replace(/^\n+/, '') : text }
  })
  const text = userMessagePlainText(content)
  const segments = buildUserMessageSegments(content)
  const isLong = text.length > BEGINNING_LENGTH && !hasPromptChips(segments)
  return {
    text: text.trim() && text,
    segments,
    beginning: isLong ? [{ key: 'beginning', text: text.slice(0, BEGINNING_LENGTH) }] : [],
    attachments: attachElementSelectors(userMessageAttachments(content), picks),
  }
}
