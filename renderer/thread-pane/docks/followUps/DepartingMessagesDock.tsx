import { t } from '../../../frame/text/t.ts'
import { PixelLoader } from '../../../frame/controls/PixelLoader.tsx'
import { useAppStore } from '../../../state/app/store.ts'
import { threadsById } from '../../../state/selectors/records.ts'
import { useDepartingTo } from '../../compose/departingMessages.ts'
import { useIsHostAway } from '../../compose/notices/useIsHostAway.ts'
import { ThreadDock } from '../kit/ThreadDock.tsx'
import { ThreadDockHeader } from '../kit/ThreadDockHeader.tsx'
import { ThreadDockList, ThreadDockListItem } from '../kit/ThreadDockList.tsx'
import { followUpText } from './followUpContent.ts'
import { useSettledPendingSteer } from './useSettledPendingSteer.ts'

/** The conversation takes the first of them at once. */
const SETTLE_AWAY_MS = 100

/** What was written to an agent at work and takes long to reach the host. */
export function DepartingMessagesDock({ threadId }: { threadId: string }) {
  const messages = useDepartingTo(threadId)
  const hostId = useAppStore((state) => threadsById(state.threads).get(threadId)?.remoteServerId)
  const isHostAway = useIsHostAway(hostId)
  const isLate = useSettledPendingSteer(messages[0], isHostAway ? SETTLE_AWAY_MS : undefined) !== undefined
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
