/*
 * Offers to fork a thread from the end of a turn. The button first finds the item to fork at, then
 * checks the thread, the user's right and the window, and renders nothing if one of them forbids
 * it. A press only files a request in the fork store.
 */
import { GitFork } from 'lucide-react'
import { isThreadForkEligible } from '../../contracts/records/threads/threadStatus.ts'
import { IconButton } from '../../frame/controls/IconButton.tsx'
import { t } from '../../frame/text/t.ts'
import { useThreadRight } from '../../projects/machines/useHostRight.ts'
import { isSideChatThread } from '../../state/app/sideChats.ts'
import { useAppStore } from '../../state/app/store.ts'
import { threadsById } from '../../state/selectors/records.ts'
import { useThreadForkStore } from '../../threads/actions/useThreadForkStore.ts'
import { isSideChatOrThreadWindow } from '../../runtime/bridge.ts'
import { isChatSidebarSurface } from '../../runtime/hostObjects.ts'

type Props = { threadId: string; itemId: string; startedAt?: number; alwaysVisible?: boolean }

export function ForkFromTurnButton({ threadId, itemId, startedAt, alwaysVisible = false }: Props) {
  const canFork = useAppStore((state) => {
    const thread = threadsById(state.threads).get(threadId)
    return thread !== undefined && isThreadForkEligible(thread)
  })
  // Without `startedAt`, the given item is itself the anchor. Otherwise the anchor is that of the
  // last completed turn with exactly this start time. If there is none, the result is undefined
  // and the button is shown disabled.
  const anchorItemId = useAppStore((state) =>
    startedAt === undefined
      ? itemId
      : state.runtimeCompletedTurnsByThread[threadId]?.findLast((turn) => turn.startedAt === startedAt)
          ?.anchorItemId,
  )
  const mayOperate = useThreadRight(threadId, 'session:operate')
  // Threads can only be forked in the main window, which has the dialog for that.
  const isElsewhere = isSideChatOrThreadWindow() || isChatSidebarSurface()
  // Has to stay below the hooks, which must run in the same order on each render.
  if (!canFork || !mayOperate || isSideChatThread(threadId) || isElsewhere) return null
  return (
    <IconButton
      size="sm"
      label={t('Fork from here')}
      tooltipPlacement="top"
      tooltipDelay={300}
      isDisabled={!anchorItemId}
      className={alwaysVisible ? '' : 'quorvane-message-action-strip'}
      onPress={() => anchorItemId && useThreadForkStore.getState().request(threadId, anchorItemId)}
    >
      <GitFork className="size-3.5" />
    </IconButton>
  )
}
