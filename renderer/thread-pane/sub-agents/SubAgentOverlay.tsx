import { useEffect, useMemo, useState } from 'react'
import type { Thread } from '../../contracts/records/threads/thread.ts'
import { CenteredLoader } from '../../frame/controls/CenteredLoader.tsx'
import { EmptyState } from '../../frame/controls/EmptyState.tsx'
import { t } from '../../frame/text/t.ts'
import { callHost } from '../../runtime/bridge.ts'
import { PanelActivity } from '../../shell/chrome/PanelActivity.tsx'
import { PanelVisibleContext } from '../../shell/chrome/panelContexts.ts'
import { useAppStore } from '../../state/app/store.ts'
import { useThread } from '../../state/selectors/records.ts'
import { selectChildTimelineEntries } from '../../threads/projection/selectTimelineEntries.ts'
import { isCrossagentToolCall, isRunningSubAgentToolCall } from '../../threads/runtime/toolCalls.ts'
import type { RuntimeItem } from '../../threads/runtime/types.ts'
import { ItemMarkdownContext } from '../../timeline/ItemMarkdownContext.ts'
import { ConversationTimelineList } from '../../timeline/list/ConversationTimelineList.tsx'
import { LiveStatusRow, TurnStatusText } from '../../timeline/rows/liveStatus.tsx'
import { ChatFollowContext, createChatFollowController } from '../../timeline/scroll/chatFollowController.ts'
import { ChatScrollContainer } from '../../timeline/scroll/ChatScrollContainer.tsx'
import { useChatScroll } from '../../timeline/scroll/useChatScroll.ts'
import { useRuntimeItem } from '../../timeline/useRuntimeItem.ts'
import { useThreadItemContext } from '../pane/useThreadItemContext.ts'
import { buildSubAgentHeaderText } from './SubAgentHeaderText.tsx'
import { subscribeToSubAgent, withoutKnownText } from './subscribeToSubAgent.ts'

type Props = { threadId: string; parentItemId: string; visible?: boolean }

/** One sub-agent's own conversation, under the header of the panel or page that hosts it. Key it by its run. */
export function SubAgentOverlay({ threadId, parentItemId, visible = true }: Props) {
  const thread = useThread(threadId)
  const item = useRuntimeItem(threadId, parentItemId)
  const isHistoryReady = useSubAgentSubscription(threadId, parentItemId)
  const isLoading = useAppStore(({ runtimeHydrationStatus, runtimeItemIdsByThread }) => {
    const status = runtimeHydrationStatus[threadId]
    return status ? status === 'pending' : !runtimeItemIdsByThread[threadId]
  })
  return (
    <PanelVisibleContext value={visible}>
      <PanelActivity visible={visible}>
        <section
          aria-label={buildSubAgentHeaderText(item?.payload).title}
          className="quorvane-subagent-surface relative flex size-full min-h-0 flex-col"
        >
          {thread && item ? (
            <SubAgentTranscriptList thread={thread} item={item} isHistoryReady={isHistoryReady} />
          ) : thread && isLoading ? (
            <CenteredLoader />
          ) : (
            <EmptyState title={t("This sub-agent can't be shown.")} />
          )}
        </section>
      </PanelActivity>
    </PanelVisibleContext>
  )
}

function useSubAgentSubscription(threadId: string, parentItemId: string): boolean {
  const [isReady, setReady] = useState(false)
  useEffect(() => {
    const itemOf = (id: string) => useAppStore.getState().runtimeItemsByIdByThread[threadId]?.[id]
    const hasText = (id: string) => Object.values(itemOf(id)?.streams ?? {}).some(Boolean)
    const isRunning = () => {
      const item = itemOf(parentItemId)
      return item !== undefined && isRunningSubAgentToolCall(item)
    }
    const { stop, dispose } = subscribeToSubAgent(threadId, parentItemId, {
      subscribe: (viewer) => callHost('subagentSubscribe', viewer),
      unsubscribe: (viewer) => callHost('subagentUnsubscribe', viewer),
      isRunning,
      onHistory: (history) =>
        useAppStore.getState().applyRuntimeEvents(threadId, withoutKnownText(history, hasText)),
      onReady: () => setReady(true),
    })
    let wasRunning = isRunning()
    const unwatch = useAppStore.subscribe(() => {
      if (wasRunning && !isRunning()) stop()
      wasRunning = isRunning()
    })
    return () => {
      unwatch()
      dispose()
    }
  }, [threadId, parentItemId])
  return isReady
}

function SubAgentTranscriptList(props: { thread: Thread; item: RuntimeItem; isHistoryReady: boolean }) {
  const { thread, item } = props
  const entries = useAppStore((state) => selectChildTimelineEntries(state, thread.id, item.id))
  const isRunning = isRunningSubAgentToolCall(item)
  const link = useChatScroll()
  const { scroll, isSettled } = link
  const [follow] = useState(createChatFollowController)
  const threadContext = useThreadItemContext(thread)
  const context = useMemo(() => {
    const { onContentHeightChange, isThreadOpenSettling } = scroll
    return { ...threadContext, onContentHeightChange, isThreadOpenSettling }
  }, [threadContext, scroll])

  if (entries.length === 0)
    return props.isHistoryReady ? <EmptyState title={t('No activity yet.')} /> : <CenteredLoader />
  return (
    <ItemMarkdownContext value={context}>
      <ChatFollowContext value={follow}>
        {!isSettled && <CenteredLoader />}
        <div
          className={`absolute inset-0 motion-safe:transition-opacity ${isSettled ? '' : 'opacity-0'}`}
          inert={!isSettled}
          aria-busy={!isSettled}
        >
          <ConversationTimelineList
            {...link.listProps}
            threadId={thread.id}
            entries={entries}
            isTurnActive={isRunning}
            markTailAsLive={isRunning}
            canRevertCheckpoints={false}
            measureInlineImageRows
            drawDistance={100}
            footer={<RunFooter item={item} isRunning={isRunning} />}
          />
        </div>
        <ChatScrollContainer
          link={link}
          threadId={`${thread.id}:subagent:${item.id}`}
          tailEntryId={entries.at(-1)?.id}
          tailLoaderVisible={item.startedAt !== undefined}
        />
      </ChatFollowContext>
    </ItemMarkdownContext>
  )
}

function RunFooter({ item, isRunning }: { item: RuntimeItem; isRunning: boolean }) {
  const { payload, startedAt, completedAt } = item
  const endedAt = isRunning ? null : completedAt
  const outcome = payload.crossagentStatus ?? (payload.status === 'success' ? 'completed' : 'failed')
  return (
    <>
      {!isRunning && isCrossagentToolCall(payload) && outcome !== 'running' && (
        <LiveStatusRow>
          <span aria-live="polite">
            {outcome === 'completed' ? t('Done') : outcome === 'cancelled' ? t('Cancelled') : t('Failed')}
          </span>
        </LiveStatusRow>
      )}
      {startedAt !== undefined && endedAt !== undefined && (
        <LiveStatusRow>
          <TurnStatusText turn={{ startedAt, endedAt }} />
        </LiveStatusRow>
      )}
    </>
  )
}
