import { CloudOff } from 'lucide-react'
import { useCallback, useEffect, useMemo, useRef, useState, useSyncExternalStore } from 'react'
import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import { isThreadAtWork, type Thread } from '../../contracts/records/threads/thread.ts'
import { Button } from '../../frame/controls/Button.tsx'
import { CenteredLoader } from '../../frame/controls/CenteredLoader.tsx'
import { EmptyState } from '../../frame/controls/EmptyState.tsx'
import { DeferredItemMarkdownInner } from '../../shell/deferred/deferredFeatures.ts'
import { t } from '../../frame/text/t.ts'
import { toast } from '../../frame/toast/toast.ts'
import { useHasLasted } from '../../frame/util/useHasLasted.ts'
import { useAfterTwoFrames } from '../../shell/frame/useAfterTwoFrames.ts'
import { useAppStore } from '../../state/app/store.ts'
import { useThread } from '../../state/selectors/records.ts'
import { useIsHostAway } from '../compose/notices/useIsHostAway.ts'
import { useThreadWorkingInBackground } from '../../state/selectors/subAgents.ts'
import { pendingGuiLaunches } from '../../state/threads/pendingLaunches.ts'
import { reloadThreadHistory } from '../../threads/history/hydration.ts'
import { loadOlderRuntimeHistory } from '../../threads/history/loadOlderRuntimeHistory.ts'
import { suspendCompaction } from '../../threads/history/memory/compactionStates.ts'
import { retainThreadHistory } from '../../threads/history/retainThreadHistory.ts'
import { selectTimelineEntries } from '../../state/conversation/projection/selectTimelineEntries.ts'
import { ItemMarkdownContext } from '../../timeline/ItemMarkdownContext.ts'
import {
  ConversationTimelineList,
  type ScrollToIndex,
} from '../../timeline/list/ConversationTimelineList.tsx'
import type { CheckpointActions } from '../../timeline/revert/createCheckpointReverter.ts'
import { ForkSourceStrip } from '../../timeline/rows/forkRows.tsx'
import { LiveStatusRow, TurnStatusText } from '../../timeline/rows/liveStatus.tsx'
import { ShimmerLabel } from '../../timeline/rows/ShimmerLabel.tsx'
import { ChatFollowContext, createChatFollowController } from '../../timeline/scroll/chatFollowController.ts'
import { ChatScrollContainer } from '../../timeline/scroll/ChatScrollContainer.tsx'
import { useChatScroll } from '../../timeline/scroll/useChatScroll.ts'
import { useReadingPlace } from '../../timeline/scroll/useReadingPlace.ts'
import { ConversationFindBarHost } from './find/ConversationFindBarHost.tsx'
import { SearchMatchFocusBar } from './find/SearchMatchFocusBar.tsx'
import { PromptNavigation } from './promptRail/PromptNavigation.tsx'
import { useJumpToPrompt } from './promptRail/useJumpToPrompt.ts'
import { useThreadItemContext } from './useThreadItemContext.ts'
import { useTurnCheckpoints } from './useTurnCheckpoints.ts'

type Props = {
  thread: Thread
  /**
   * Whether a panel around the conversation shows something. An empty conversation then needs no placeholder.
   */
  hasSupplementaryContent?: boolean
  /** The id of an item to omit from the conversation, because a panel outside it already shows that item. */
  hiddenRuntimeItemId?: string
  layoutChangeToken?: string
  bottomInset?: number
  checkpointActions?: CheckpointActions
  onOpenProjectRelativePath?: (path: string, lineNumber?: number) => void
}

/** A thread's conversation, connected to the store, with scrolling, search and prompt navigation. */
export function TimelineHost(props: Props) {
  return <ThreadTimeline key={props.thread.id} {...props} />
}

function ThreadTimeline(props: Props) {
  const { thread, hiddenRuntimeItemId, layoutChangeToken } = props
  const threadId = thread.id
  const isHistoryAwaited = useHistoryLease(threadId)
  const entries = useAppStore((state) => selectTimelineEntries(state, threadId, hiddenRuntimeItemId))
  const isTurnActive = isThreadAtWork(thread)

  const link = useChatScroll()
  const { scroll, isSettled } = link
  const [follow] = useState(createChatFollowController)
  const threadContext = useThreadItemContext(thread, props.onOpenProjectRelativePath)
  const context = useMemo(() => {
    const { onContentHeightChange, isThreadOpenSettling } = scroll
    return { ...threadContext, onContentHeightChange, isThreadOpenSettling }
  }, [threadContext, scroll])
  useTurnCheckpoints(threadId, context.projectLocation)
  const sharedThreadCount = useAppStore(
    ({ threads }) => threads.filter((other) => sharesFiles(thread, other)).length,
  )

  const scrollToIndexRef = useRef<ScrollToIndex | null>(null)
  const registerScrollToIndex = useCallback(
    (scrollTo: ScrollToIndex | null) => void (scrollToIndexRef.current = scrollTo),
    [],
  )
  const scrollToIndex: ScrollToIndex = (index, options) => {
    if (index < 0) return undefined
    scroll.leaveTheEnd()
    return scrollToIndexRef.current?.(index, options)
  }
  const jump = useJumpToPrompt({
    threadId,
    entries,
    scrollToIndex,
    onUnavailable: () => toast.warning(t("That prompt couldn't be loaded.")),
  })
  const shownEntries = jump.frozenEntries ?? entries
  // Old items are removed from memory at the top. Prevent that while the user has scrolled up, and may be
  // reading them.
  const isReading =
    !useSyncExternalStore(follow.subscribe, follow.isFollowing) || jump.pendingId !== undefined
  useEffect(() => (isReading ? suspendCompaction(threadId) : undefined), [isReading, threadId])
  const loadOlder = useCallback(() => loadOlderRuntimeHistory(threadId), [threadId])

  // The list scrolls to its end only when it is first rendered, so don't render it before the newest messages
  // are loaded.
  const [hasOpened, setOpened] = useState(false)
  if (!hasOpened && (entries.length > 0 || !isHistoryAwaited)) setOpened(true)
  const isReturning = useReadingPlace({
    threadId,
    entries: shownEntries,
    link,
    follow,
    scrollToIndex,
    isHistoryAwaited,
  })
  const isShown = isSettled && !jump.hidden && !isReturning
  // Parsing markdown takes most of the time when a conversation opens, so rows outside the view
  // are rendered later.
  const drawsAhead = useAfterTwoFrames(isSettled)

  return (
    <ItemMarkdownContext value={context}>
      <ChatFollowContext value={follow}>
        <ForkSourceStrip threadId={threadId} />
        <div className="relative min-h-0 flex-1" data-thread-id={threadId} data-quorvane-find-scope="chat">
          {!hasOpened && <CenteredLoader />}
          <div
            className={`absolute inset-0 ${isShown ? '' : 'opacity-0'}`}
            inert={!isShown}
            aria-busy={!isShown}
          >
            {hasOpened && (
              <ConversationTimelineList
                {...link.listProps}
                threadId={threadId}
                entries={shownEntries}
                isTurnActive={isTurnActive}
                footer={<RunningTurn thread={thread} />}
                registerScrollToIndex={registerScrollToIndex}
                onStartReached={loadOlder}
                drawDistance={drawsAhead ? undefined : 0}
                bottomInset={props.bottomInset}
                checkpointGuard={{ hasSharedTree: sharedThreadCount > 0, sharedThreadCount }}
                checkpointActions={props.checkpointActions}
                projectLocation={context.projectLocation}
              />
            )}
          </div>
          {hasOpened && entries.length === 0 && (
            <NothingToShow threadId={threadId} isExpected={isTurnActive || props.hasSupplementaryContent} />
          )}
          <PromptNavigation
            threadId={threadId}
            entries={shownEntries}
            scroller={link.scroller}
            isEnabled={isSettled}
            pendingPromptId={jump.pendingId}
            onJumpToPrompt={jump.jumpToPrompt}
          />
          <ConversationFindBarHost
            threadId={threadId}
            entries={shownEntries}
            scroller={link.scroller}
            beforeScroll={scroll.leaveTheEnd}
            scrollToIndex={scrollToIndex}
          />
          <SearchMatchFocusBar
            threadId={threadId}
            ready={isSettled}
            hiddenRuntimeItemId={hiddenRuntimeItemId}
            scrollToIndex={scrollToIndex}
          />
          <ChatScrollContainer
            link={link}
            threadId={threadId}
            layoutChangeToken={layoutChangeToken}
            tailEntryId={entries.at(-1)?.id}
            tailLoaderVisible={isTurnActive}
          />
        </div>
      </ChatFollowContext>
    </ItemMarkdownContext>
  )
}

/** Keeps the history loaded. Returns true until its first read has ended, successfully or not. */
function useHistoryLease(threadId: string): boolean {
  const [isAwaited, setAwaited] = useState(true)
  useEffect(() => {
    void DeferredItemMarkdownInner.preload()
    const { ready, release } = retainThreadHistory(threadId)
    void ready.catch(ignoreFailure).then(() => setAwaited(false))
    return release
  }, [threadId])
  return isAwaited
}

const LOST_AFTER_MS = 5000
const SLOW_AFTER_MS = 2000

function RunningTurn({ thread }: { thread: Thread }) {
  const isWaitingForBackground = useThreadWorkingInBackground(thread.id)
  const isHostAway = useIsHostAway(thread.remoteServerId)
  const isHostLost = useHasLasted(isHostAway, LOST_AFTER_MS)
  const isMessageOnItsWay = useAppStore(
    ({ pendingByThreadId }) => pendingGuiLaunches(pendingByThreadId, thread.id).length > 0,
  )
  const delivery = useDeliveryOfLastMessage(thread.id)
  const isStillSending = useHasLasted(delivery === 'pending', SLOW_AFTER_MS)
  // Keep the status row even if it is empty, so that the answer doesn't move when its turn ends.
  const isRunning = isThreadAtWork(thread)
  if (!isRunning && !isWaitingForBackground) return <LiveStatusRow>{interruption(thread)}</LiveStatusRow>
  const startedAt = Date.parse(thread.activeTurnStartedAt ?? thread.updatedAt)
  const turn = { startedAt, endedAt: null, waitedMs: thread.turnWaitedMs }
  const isPaused = thread.status === 'needs_approval' || thread.status === 'needs_reply'
  // Don't show a running clock while the host can't be reached, because the agent may have ended long ago.
  const isHeldUp = isHostLost || (isHostAway && isMessageOnItsWay) || delivery === 'uncertain'
  if (isHeldUp && !isPaused) {
    // Don't say that the agent was at work if it may never have received the message.
    const text = isMessageOnItsWay || delivery ? t('Waiting for the host') : t('Working when last seen')
    return <LiveStatusRow>{text}</LiveStatusRow>
  }
  // Say that the message is still being sent: images may take minutes over a slow connection, and no agent is
  // working yet.
  if (isStillSending)
    return (
      <LiveStatusRow>
        <ShimmerLabel isRunning>{t('Sending your message')}</ShimmerLabel>
      </LiveStatusRow>
    )
  return (
    <LiveStatusRow>
      <TurnStatusText turn={turn} isPaused={isPaused} isWaitingForBackground={isWaitingForBackground} />
    </LiveStatusRow>
  )
}

/**
 * Returns the delivery state of the last message. Undefined once the host has the message, even if no agent
 * has started for it yet.
 */
const useDeliveryOfLastMessage = (threadId: string): unknown =>
  useAppStore(({ runtimeItemIdsByThread, runtimeItemsByIdByThread }) => {
    const lastId = runtimeItemIdsByThread[threadId]?.at(-1) ?? ''
    return runtimeItemsByIdByThread[threadId]?.[lastId]?.payload.clientInputDelivery
  })

/** Explains why the last turn was interrupted. The composer's button lets the agent continue. */
function interruption({ interruptedTurn: turn }: Thread): string | undefined {
  if (turn?.reason !== 'host_stopped') return undefined
  return turn.wasWaiting
    ? t('Quorvane stopped before you answered.')
    : t('Quorvane stopped before the agent had finished.')
}

function NothingToShow({ threadId, isExpected }: { threadId: string; isExpected: boolean | undefined }) {
  const hydration = useAppStore((state) => state.runtimeHydrationStatus[threadId])
  const isHostAway = useIsHostAway(useThread(threadId)?.remoteServerId)
  if (isExpected && hydration !== 'failed') return null
  return (
    <div className="absolute inset-0 flex flex-col">
      {hydration === 'pending' && <CenteredLoader />}
      {hydration === 'failed' && (
        <EmptyState icon={CloudOff} title={t("This conversation couldn't be loaded.")}>
          <Button variant="tertiary" onPress={() => void reloadThreadHistory(threadId).catch(ignoreFailure)}>
            {t('Try again')}
          </Button>
        </EmptyState>
      )}
      {!hydration &&
        (isHostAway ? (
          // Offer no button here, because the notice above the composer offers to reconnect.
          <EmptyState icon={CloudOff} title={t("This conversation couldn't be loaded.")} />
        ) : (
          <EmptyState title={t('No messages yet.')} />
        ))}
    </div>
  )
}

/** Whether another thread's agent is working in the same folder. */
function sharesFiles(thread: Thread, other: Thread): boolean {
  const isSameFolder =
    other.projectId === thread.projectId && (other.worktreePath ?? '') === (thread.worktreePath ?? '')
  return isSameFolder && other.id !== thread.id && isThreadAtWork(other)
}
