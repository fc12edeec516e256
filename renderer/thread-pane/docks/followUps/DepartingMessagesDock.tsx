import { t } from '../../../frame/text/t.ts'
import { PixelLoader } from '../../../frame/controls/PixelLoader.tsx'
import { useDepartingTo } from '../../compose/departingMessages.ts'
import { ThreadDock } from '../kit/ThreadDock.tsx'
import { ThreadDockHeader } from '../kit/ThreadDockHeader.tsx'
import { ThreadDockList, ThreadDockListItem } from '../kit/ThreadDockList.tsx'
import { followUpText } from './followUpContent.ts'
import { useSettledPendingSteer } from './useSettledPendingSteer.ts'

/** What was written to an agent at work and takes long to reach the host. */
export function DepartingMessagesDock({ threadId }: { threadId: string }) {
  const messages = useDepartingTo(threadId)
  const isLate = useSettledPendingSteer(messages[0]) !== undefined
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
