import { t } from '../../../frame/text/t.ts'
import type { FollowUp } from '../../../contracts/records/threads/runtimeEvent.ts'
import { PixelLoader } from '../../../frame/controls/PixelLoader.tsx'
import { useAppStore } from '../../../state/app/store.ts'
import { useDepartingMessages } from '../../compose/departingMessages.ts'
import { ThreadDock } from '../kit/ThreadDock.tsx'
import { ThreadDockHeader } from '../kit/ThreadDockHeader.tsx'
import { ThreadDockList, ThreadDockListItem } from '../kit/ThreadDockList.tsx'
import { followUpText } from './followUpContent.ts'
import { useSettledPendingSteer } from './useSettledPendingSteer.ts'

/**
 * Show a message only after this time, because most have reached the conversation, the queue or the agent by
 * then.
 */
const SETTLE_MS = 300

type Props = {
  threadId: string
  /**
   * The message that the working agent receives next, if another panel already shows it. On phones, that
   * panel appears only after the message has waited for a while.
   */
  shownSteer: FollowUp | undefined
}

/** Shows the messages that are still being sent, because the conversation doesn't show them yet. */
export function DepartingMessagesDock({ threadId, shownSteer }: Props) {
  const departing = useDepartingMessages(threadId)
  const steering = useAppStore((state) => state.pendingSteerByThreadId[threadId])
  const messages = steering && !shownSteer ? [asDeparted(steering), ...departing] : departing
  const isLate = useSettledPendingSteer(messages[0], SETTLE_MS) !== undefined
  if (!isLate) return null
  const title = t('Sending your message')
  return (
    <ThreadDock ariaLabel={title}>
      <ThreadDockHeader icon={<PixelLoader size="xxs" />} title={title} />
      <ThreadDockList>
        {messages.map((message) => {
          const text = followUpText(message)
          return (
            <ThreadDockListItem key={message.id} title={text}>
              <span className="truncate pl-6 text-sm">{text}</span>
            </ThreadDockListItem>
          )
        })}
      </ThreadDockList>
    </ThreadDock>
  )
}

/**
 * Keeps the id that the message had while it was being sent, so that its row stays in place once the host has
 * the message.
 */
const asDeparted = (steering: FollowUp): FollowUp =>
  typeof steering.userMessageItemId === 'string' ? { ...steering, id: steering.userMessageItemId } : steering
