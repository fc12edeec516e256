import { CornerDownRight, X } from 'lucide-react'
import type { FollowUp } from '../../../contracts/records/threads/runtimeEvent.ts'
import { PixelLoader } from '../../../frame/controls/PixelLoader.tsx'
import { t } from '../../../frame/text/t.ts'
import { ThreadDock } from '../kit/ThreadDock.tsx'
import { ThreadDockHeader } from '../kit/ThreadDockHeader.tsx'
import { ThreadDockIconButton } from '../kit/ThreadDockIconButton.tsx'
import { ThreadDockList, ThreadDockListItem } from '../kit/ThreadDockList.tsx'
import { followUpText } from './followUpContent.ts'

type Props = {
  pending: FollowUp
  /** Whether the agent is waiting for an answer from the user. It receives no message until then. */
  isAsking: boolean
  onCancel: () => void
}

/** A message that the working agent receives at its next opportunity. */
export function PendingSteerDock({ pending, isAsking, onCancel }: Props) {
  const text = followUpText(pending)
  return (
    <ThreadDock ariaLabel={t('Steering')}>
      <ThreadDockHeader
        icon={CornerDownRight}
        title={t('Steering')}
        countLabel={
          <>
            <PixelLoader size="xxs" className="mr-1.5 inline-block align-[-0.15em]" />
            {isAsking ? t('Sends once you have answered') : t('Sends as soon as the agent is ready')}
          </>
        }
        actions={
          <ThreadDockIconButton label={t('Cancel steering')} onPress={onCancel}>
            <X />
          </ThreadDockIconButton>
        }
      />
      <ThreadDockList>
        <ThreadDockListItem title={text}>
          <span className="truncate pl-6 text-sm">{text}</span>
        </ThreadDockListItem>
      </ThreadDockList>
    </ThreadDock>
  )
}
