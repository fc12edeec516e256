/*
 * Shows one run as a workflow view, a transcript, a loader or an empty state.
 * `useSubAgentSubscription` asks the host for the run's events and writes its history to the app's
 * store. The transcript list selects its entries from that same store, so the subscription itself
 * returns only whether its first attempt has ended. `RunFooter` then derives the result and the
 * time from the parent item, not from the transcript.
 */
import { Bot, X } from 'lucide-react'
import { type ReactNode, useEffect, useMemo, useState } from 'react'
import type { RuntimePayload } from '../../contracts/records/threads/runtimeEvent.ts'
import type { Thread } from '../../contracts/records/threads/thread.ts'
import { CenteredLoader } from '../../frame/controls/CenteredLoader.tsx'
import { EmptyState } from '../../frame/controls/EmptyState.tsx'
import { t } from '../../frame/text/t.ts'
import { callHost } from '../../runtime/bridge.ts'
import { PanelActivity } from '../../shell/chrome/PanelActivity.tsx'
import { PanelVisibleContext } from '../../shell/chrome/panelContexts.ts'
import { useAppStore } from '../../state/app/store.ts'
import { useThread, useProject } from '../../state/selectors/records.ts'
import { suspendCompaction } from '../../threads/history/memory/compactionStates.ts'
import { selectChildTimelineEntries } from '../../state/conversation/projection/selectTimelineEntries.ts'
import {
  isCrossagentToolCall,
  isRunningSubAgentToolCall,
  isWorkflowToolCall,
} from '../../state/conversation/items/toolCalls.ts'
import type { RuntimeItem } from '../../state/conversation/items/types.ts'
import { ItemMarkdownContext } from '../../timeline/ItemMarkdownContext.ts'
import { ConversationTimelineList } from '../../timeline/list/ConversationTimelineList.tsx'
import { LiveStatusRow, TurnStatusText } from '../../timeline/rows/liveStatus.tsx'
import { toolResultText } from '../../timeline/rows/tools/readableValue.ts'
import { useDeferredItemDetails } from '../../timeline/rows/tools/useDeferredItemDetails.ts'
import { ChatFollowContext, createChatFollowController } from '../../timeline/scroll/chatFollowController.ts'
import { ChatScrollContainer } from '../../timeline/scroll/ChatScrollContainer.tsx'
import { useChatScroll } from '../../timeline/scroll/useChatScroll.ts'
import { useRuntimeItem } from '../../timeline/useRuntimeItem.ts'
import { useThreadItemContext } from '../pane/useThreadItemContext.ts'
import { buildSubAgentHeaderText, SubAgentHeaderText } from './SubAgentHeaderText.tsx'
import { subscribeToSubAgent, withoutKnownText } from './subscribeToSubAgent.ts'
import { IconButton } from '../../frame/controls/IconButton.tsx'
import { resolveWorktreeLocation } from '../../threads/actions/input/locateThread.ts'
import {
  workflowRunView,
  type WorkflowView,
} from '../../state/conversation/projection/workflow/workflowRunView.ts'
import { subAgentProgressOf } from '../../timeline/rows/subAgentRun/subAgentProgress.ts'
import { SubAgentSkeleton } from './SubAgentSkeleton.tsx'
import { WorkflowHeaderCard } from './workflow/WorkflowHeaderCard.tsx'
import { WorkflowRunView } from './workflow/WorkflowRunView.tsx'

type Props = {
  threadId: string
  parentItemId: string
  /**
   * While this is false, the view doesn't suspend compaction, and `PanelVisibleContext` tells its
   * children that they are hidden.
   */
  visible?: boolean
  /** Adds a header with a close button, for places that have no header themselves. */
  onClose?: () => void
}

/** One sub-agent's own conversation, or the run of a workflow. Key it by its run. */
export function SubAgentOverlay({ threadId, parentItemId, visible = true, onClose }: Props) {
  const thread = useThread(threadId)
  const item = useRuntimeItem(threadId, parentItemId)
  const isHistoryReady = useSubAgentSubscription(threadId, parentItemId)
  // Keep the conversation in memory while a sub-agent is shown. Otherwise, its completed run could be
  // removed, which would close its panel while the user is reading.
  useEffect(() => (visible ? suspendCompaction(threadId) : undefined), [visible, threadId])
  // If the thread has no hydration status yet, it counts as loading until the store holds an item
  // list for it. Any status other than 'pending' ends the loader, so a missing item then leads to
  // the empty state.
  const isLoading = useAppStore(({ runtimeHydrationStatus, runtimeItemIdsByThread }) => {
    const status = runtimeHydrationStatus[threadId]
    return status ? status === 'pending' : !runtimeItemIdsByThread[threadId]
  })
  // Undefined for an ordinary sub-agent. The view is rebuilt only when the store supplies another
  // item object.
  const workflow = useMemo(
    () => (item && isWorkflowToolCall(item.payload) ? workflowRunView(item.payload) : undefined),
    [item],
  )
  const location = useProject(thread?.projectId)?.location
  const worktreePath = thread?.worktreePath
  const projectLocation = useMemo(
    () => location && resolveWorktreeLocation(location, worktreePath),
    [location, worktreePath],
  )
  // Until the payload names a manifest, a workflow is shown as a transcript under a header card.
  // With a manifest, `PanelActivity` is told to stay visible even if the panel is hidden, while
  // `PanelVisibleContext` still carries the real visibility to the parts that need it.
  const hasRun = workflow?.manifestPath !== undefined
  return (
    <PanelVisibleContext value={visible}>
      <PanelActivity visible={visible || hasRun}>
        <section
          aria-label={buildSubAgentHeaderText(item?.payload).title}
          className="quorvane-subagent-surface relative flex size-full min-h-0 flex-col"
        >
          {onClose && (
            <div className="flex min-h-toolbar shrink-0 items-center gap-2 border-b border-border pr-2 pl-3">
              <Bot aria-hidden className="size-4 shrink-0 text-muted" />
              <h2 className="min-w-0 flex-1">
                <SubAgentHeaderText compact threadId={threadId} parentItemId={parentItemId} />
              </h2>
              <IconButton autoFocus size="sm" label={t('Close the sub-agent')} onPress={onClose}>
                <X />
              </IconButton>
            </div>
          )}
          {thread && hasRun ? (
            <ThreadItems thread={thread}>
              <WorkflowRunView itemId={parentItemId} workflow={workflow} projectLocation={projectLocation} />
            </ThreadItems>
          ) : thread && item ? (
            <div className="relative min-h-0 flex-1">
              <SubAgentTranscriptList
                thread={thread}
                item={item}
                workflow={workflow}
                isHistoryReady={isHistoryReady}
              />
            </div>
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

/** The agents of a workflow work in the thread's folder, so the files that they mention open from there. */
function ThreadItems({ thread, children }: { thread: Thread; children: ReactNode }) {
  return <ItemMarkdownContext value={useThreadItemContext(thread)}>{children}</ItemMarkdownContext>
}

/**
 * Subscribes while the view is mounted. The result becomes true when the first attempt ends, even
 * if it failed, so it doesn't prove that a history arrived. Nothing sets it back to false when the
 * ids change, which is why the overlay has to be keyed by its run.
 */
function useSubAgentSubscription(threadId: string, parentItemId: string): boolean {
  const [isReady, setReady] = useState(false)
  useEffect(() => {
    const itemOf = (id: string) => useAppStore.getState().runtimeItemsByIdByThread[threadId]?.[id]
    // This is checked when the history arrives, not when it is requested. Text that was streamed
    // in the meantime therefore counts as known, and the history's deltas for that item aren't
    // appended to it again.
    const hasText = (id: string) => Object.values(itemOf(id)?.streams ?? {}).some(Boolean)
    // An item that is missing from the store counts as not running, so no retry or renewal is
    // scheduled for it.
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
    // The listener runs on every change of the store. Comparing with the previous value calls
    // `stop` only when the run goes from running to ended. A run that had already ended when the
    // view opened still gets one attempt, which loads its history.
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

type ListProps = {
  thread: Thread
  item: RuntimeItem
  /**
   * Set here only for a workflow without a manifest path, because one with a path is shown by
   * `WorkflowRunView`.
   */
  workflow: WorkflowView | undefined
  isHistoryReady: boolean
}

/**
 * Even before the scroll position has settled, the list is mounted, because it has to be laid out
 * to be scrolled. Until then it is transparent and inert, so the user can neither see it jump nor
 * focus anything in it.
 */
function SubAgentTranscriptList({ thread, item, workflow, isHistoryReady }: ListProps) {
  const entries = useAppStore((state) => selectChildTimelineEntries(state, thread.id, item.id))
  const isRunning = isRunningSubAgentToolCall(item)
  const link = useChatScroll()
  const { scroll, isSettled } = link
  // The initializer runs once per mount, so the list and the scroll container share one controller
  // across renders.
  const [follow] = useState(createChatFollowController)
  const threadContext = useThreadItemContext(thread)
  // Adds this list's scroll callbacks to the thread's context, so that the content of a row can
  // report a changed height to the scroll logic of this list. The memo spares the context's
  // readers a new value on each render.
  const context = useMemo(() => {
    const { onContentHeightChange, isThreadOpenSettling } = scroll
    return { ...threadContext, onContentHeightChange, isThreadOpenSettling }
  }, [threadContext, scroll])

  const header = workflow && (
    <WorkflowHeaderCard
      workflow={workflow}
      progress={subAgentProgressOf(item.payload)}
      isRunning={isRunning}
    />
  )
  // Other sub-agents, and cross-agent calls that are still running, have no outcome. Their footer
  // can show only the time.
  const outcome = isCrossagentToolCall(item.payload) && !isRunning ? outcomeOf(item.payload) : undefined
  const footer = <RunFooter item={item} isRunning={isRunning} outcome={outcome} />

  // While the first attempt to subscribe is pending, an empty list says nothing about the run, so
  // the skeleton is shown. Afterwards a text says that there is no activity. A failed cross-agent
  // run leaves that text out, because its footer already shows the failure.
  if (entries.length === 0) {
    if (!isHistoryReady) return <SubAgentSkeleton />
    const ofWorkflow = isRunning ? t('The workflow is running.') : t('The workflow has no recorded activity.')
    return (
      <ItemMarkdownContext value={context}>
        <div className="flex h-full flex-col overflow-y-auto py-3">
          {header}
          {outcome !== 'failed' && <EmptyState title={workflow ? ofWorkflow : t('No activity yet.')} />}
          {footer}
        </div>
      </ItemMarkdownContext>
    )
  }
  return (
    <ItemMarkdownContext value={context}>
      <ChatFollowContext value={follow}>
        {!isSettled && <SubAgentSkeleton />}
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
            header={<div className="pt-3">{header}</div>}
            footer={footer}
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

/**
 * `crossagentStatus` takes precedence. Without it, the status 'success' becomes 'completed', and
 * everything else becomes 'failed', including a payload that has neither field.
 */
const outcomeOf = ({ crossagentStatus, status }: RuntimePayload) =>
  crossagentStatus ?? (status === 'success' ? 'completed' : 'failed')

type FooterProps = { item: RuntimeItem; isRunning: boolean; outcome: unknown }

function RunFooter({ item, isRunning, outcome }: FooterProps) {
  const { startedAt, completedAt } = item
  // Here `null` means that the run hasn't ended, and `undefined` that its end isn't known. With a
  // `startedAt` of 1000, a running item gives `null` and keeps its time row, but a stopped item
  // without `completedAt` gives `undefined` and loses it.
  const endedAt = isRunning ? null : completedAt
  // If the outcome still says 'running' although the call has ended, no result is claimed. Other
  // values than 'completed' and 'cancelled' are labelled as failed, but the reason is added only
  // for exactly 'failed'.
  return (
    <>
      {outcome !== undefined && outcome !== 'running' && (
        <LiveStatusRow>
          <span aria-live="polite">
            {outcome === 'completed' ? t('Done') : outcome === 'cancelled' ? t('Cancelled') : t('Failed')}
          </span>
        </LiveStatusRow>
      )}
      {outcome === 'failed' && <FailureReason item={item} />}
      {startedAt !== undefined && endedAt !== undefined && (
        <LiveStatusRow>
          <TurnStatusText turn={{ startedAt, endedAt }} />
        </LiveStatusRow>
      )}
    </>
  )
}

/** Shows why an agent couldn't start or was interrupted, because its own conversation doesn't say that. */
function FailureReason({ item }: { item: RuntimeItem }) {
  const details = useDeferredItemDetails(item, true)
  // The result is read from the item that the hook returns, not from the prop. If it is missing or
  // blank, no paragraph is rendered.
  const reason = toolResultText(details.item.payload.result)?.trim()
  return (
    reason && (
      <p className="mx-auto w-full max-w-conversation px-4 text-sm wrap-anywhere whitespace-pre-wrap text-muted">
        {reason}
      </p>
    )
  )
}
