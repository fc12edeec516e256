/*
 * Draws the row of small buttons above the composer that summarise a thread and open the matching
 * part of it. Where the context reports a side panel, the bubbles follow the user's dock order and
 * the pull request chip joins them; elsewhere only background tasks and the side chat can appear.
 * Most bubbles go through one shared button that opens or closes the docks panel by kind, while
 * the side chat has a panel flag and a store of its own. A bubble with nothing to report renders
 * nothing.
 */
import { Activity, Bot, Files, Images, ListChecks, MessageCircleQuestion } from 'lucide-react'
import { Fragment, type ReactNode, use, useEffect, useState } from 'react'
import { useSharedSettingsStore } from '../../../contracts/settings/sharedSettingsStore.ts'
import { formatDurationSeconds } from '../../../frame/controls/formatDurationSeconds.ts'
import { t } from '../../../frame/text/t.ts'
import { showFailure } from '../../../frame/toast/showFailure.ts'
import { whenIdle } from '../../../frame/util/whenIdle.ts'
import { HasSidePanelContext } from '../../../shell/chrome/panelContexts.ts'
import { useLoadedCount } from '../../../threads/history/useLoadedCount.ts'
import { useAppStore } from '../../../state/app/store.ts'
import { useThreadDockSummary } from '../../../state/docks/threadDocks.ts'
import { useThreadFileOutputGroups } from '../../../state/docks/threadFileOutputs.ts'
import type { ThreadGoalSummary } from '../../../state/docks/threadGoal.ts'
import {
  useBackgroundTasksDockStore,
  useThreadBackgroundTasks,
  useVisibleBackgroundTasks,
} from '../../../state/docks/useBackgroundTasksDockStore.ts'
import { usePanelStore } from '../../../state/panels/usePanelStore.ts'
import { useThreadMediaCount } from '../../../timeline/media/collection/threadMedia.ts'
import { useFocusedPaneId } from '../../../state/selectors/panes.ts'
import { useThread } from '../../../state/selectors/records.ts'
import { closeRightPanel } from '../../../threads/actions/panels/rightPanel.ts'
import { GoalStatusIcon } from '../../docks/goal/GoalStatusIcon.tsx'
import { useGoalElapsedSeconds } from '../../docks/goal/useGoalElapsedSeconds.ts'
import type { ThreadDockPlacement } from '../../docks/kit/dockContexts.tsx'
import {
  ThreadDockBubbleButton,
  type ThreadDockBubbleButtonProps,
} from '../../docks/kit/ThreadDockBubbleButton.tsx'
import { countDoneSteps } from '../../docks/TodoDock.tsx'
import { revealSideChat } from '../../side-chat/openSideChat.ts'
import { useSideChatPanelStore } from '../../side-chat/useSideChatPanelStore.ts'
import type { DockSurroundings } from '../dockSurroundings.ts'
import { ComposerBubbleRow } from './ComposerBubbleRow.tsx'
import { PullRequestChip } from './PullRequestChip.tsx'

/** Shows a bubble for each part of the thread that is displayed elsewhere, such as its plan or side chat. */
export function ThreadBubbles({ thread, docks }: DockSurroundings) {
  const { id } = thread
  const hasSidePanel = use(HasSidePanelContext)
  // Without a side panel there is no docks tab that could be open, so the background tasks bubble
  // gets a fixed false for active and only brings back the list at the composer.
  return (
    <ComposerBubbleRow threadId={id}>
      {hasSidePanel ? (
        <DockSummaryBubbles threadId={id} docks={docks} />
      ) : (
        <BackgroundTasksBubble threadId={id} placement="composer" active={false} />
      )}
      <SideChatBubble threadId={id} />
      {hasSidePanel && <PullRequestChip thread={thread} />}
    </ComposerBubbleRow>
  )
}

/**
 * Collects one node per dock kind and then renders them in the order from the shared settings. A
 * kind that is missing from that order isn't drawn, and a kind in the order without an entry here
 * renders as nothing.
 */
function DockSummaryBubbles({ threadId, docks }: { threadId: string } & Pick<DockSurroundings, 'docks'>) {
  const order = useSharedSettingsStore((settings) => settings.threadDocksOrder)
  const { goal, plan, agentCount } = useThreadDockSummary(threadId, docks.goalDockState, docks.todoDockState)
  const isFocused = useFocusedPaneId() === threadId
  // The panel state names no thread, so without the focus check the bubbles of several panes would
  // look active together. The store hook stands left of && so that it runs on every render, as
  // React requires.
  const active =
    usePanelStore((panels) => panels.threadDocksPanelOpen && panels.rightPanelTab === 'docks') && isFocused
  const isShown = useIsConversationShown(threadId)
  // Goal, plan and agents get a bubble only with the docks on the right. Background tasks receive
  // the placement and decide for themselves, and images and artifacts ignore it.
  const isRight = docks.docksPlacement === 'right'
  // Entries may be false or undefined, which React draws as nothing. A plan with 2 of its 5 steps
  // done reads "2/5".
  const bubbles: Partial<Record<string, ReactNode>> = {
    goal: isRight && goal && <GoalBubble threadId={threadId} goal={goal} active={active} />,
    plan: isRight && plan && (
      <DockKindBubble kind="plan" label={t('Plan')} icon={<ListChecks />} active={active}>
        {`${countDoneSteps(plan)}/${plan.steps.length}`}
      </DockKindBubble>
    ),
    agents: isRight && agentCount > 0 && (
      <DockKindBubble kind="agents" label={t('Agents')} icon={<Bot />} active={active}>
        {agentCount}
      </DockKindBubble>
    ),
    backgroundTasks: (
      <BackgroundTasksBubble threadId={threadId} placement={docks.docksPlacement} active={active} />
    ),
    images: isShown && <ImagesBubble threadId={threadId} active={active} />,
    artifacts: isShown && <ArtifactsBubble threadId={threadId} active={active} />,
  }
  // The kind as key lets React move a bubble when the user reorders the docks, instead of mounting
  // it anew. It also means that a kind may occur only once in the order.
  return order.map((kind) => <Fragment key={kind}>{bubbles[kind]}</Fragment>)
}

const LONGEST_WAIT_MS = 1000

/**
 * Delays the search for files and images until the conversation is shown, because reading all answers would
 * slow that down.
 */
function useIsConversationShown(threadId: string): boolean {
  // Selecting a boolean instead of the list means that further items cause no new render here;
  // only the change between empty and not empty does.
  const hasItems = useAppStore(({ runtimeItemIdsByThread: ids }) => (ids[threadId]?.length ?? 0) > 0)
  const [isShown, setShown] = useState(false)
  // What whenIdle returns becomes the effect's cleanup. The flag is never set back while the
  // component is mounted, so the bubbles stay if the items are cleared later.
  useEffect(() => (hasItems ? whenIdle(() => setShown(true), LONGEST_WAIT_MS) : undefined), [hasItems])
  return isShown
}

/** Opens the side panel with a part of the thread, such as the plan or the goal, or closes the panel. */
function DockKindBubble({ kind, ...button }: ThreadDockBubbleButtonProps & { kind: string }) {
  // Reads the store at the moment of the press, so the button needn't subscribe to it.
  const toggle = () =>
    button.active ? closeRightPanel() : usePanelStore.getState().openThreadDocksPanel(kind)
  // The spread comes last on purpose: background tasks replace onPress with their own handler, and
  // images and artifacts replace dataValue. Moved before the defaults, those props would be lost.
  return <ThreadDockBubbleButton dataValue={kind} onPress={toggle} {...button} />
}

/**
 * Being mounted only when there is a goal, this component can call the timer hook unconditionally,
 * and the passing seconds redraw just this bubble. At 0 seconds no duration is shown.
 */
function GoalBubble({ threadId, goal, active }: BubbleProps & { goal: ThreadGoalSummary }) {
  const seconds = useGoalElapsedSeconds(threadId, goal)
  return (
    <DockKindBubble
      kind="goal"
      label={t('Goal')}
      tooltip={goal.objective}
      icon={<GoalStatusIcon status={goal.status} />}
      active={active}
    >
      {seconds > 0 && formatDurationSeconds(seconds)}
    </DockKindBubble>
  )
}

type BubbleProps = { threadId: string; active: boolean }

/** Opens the list of the agent's background tasks, even if the user has dismissed that list before. */
function BackgroundTasksBubble({
  threadId,
  placement,
  active,
}: BubbleProps & { placement: ThreadDockPlacement }) {
  // Counts dismissed tasks too, unlike the visible ones below. With 3 tasks and a dismissed list,
  // count is 3 and isDockShown is false, so the bubble offers the way back.
  const count = useThreadBackgroundTasks(threadId).length
  const isDockShown = useVisibleBackgroundTasks(threadId).length > 0
  // At the composer, a visible list already shows the tasks, so the bubble would only repeat it.
  if (count === 0 || (placement === 'composer' && isDockShown)) return null
  // With the list dismissed, the open panel has no tasks to show, so a press must bring them back
  // rather than close the panel.
  const isActive = active && isDockShown
  function handlePress() {
    // Undoes the dismissal first in every case; at the composer this alone is enough, and the
    // bubble then disappears.
    useBackgroundTasksDockStore.getState().show(threadId)
    if (isActive) closeRightPanel()
    else if (placement === 'right') usePanelStore.getState().openThreadDocksPanel('backgroundTasks')
  }
  return (
    <DockKindBubble
      kind="backgroundTasks"
      label={t('Background tasks')}
      icon={<Activity />}
      active={isActive}
      onPress={handlePress}
    >
      {count}
    </DockKindBubble>
  )
}

function ImagesBubble({ threadId, active }: BubbleProps) {
  const count = useThreadMediaCount(threadId)
  // Only for display. Whether the bubble exists depends on the plain count, and both hooks must
  // run before the early return.
  const shownCount = useLoadedCount(threadId, count)
  if (count === 0) return null
  return (
    <DockKindBubble
      kind="images"
      dataAttr="data-images-bubble"
      dataValue="true"
      label={t('Images')}
      showLabel={t('Show images')}
      icon={<Images />}
      active={active}
    >
      {shownCount}
    </DockKindBubble>
  )
}

function ArtifactsBubble({ threadId, active }: BubbleProps) {
  const { files, artifacts } = useThreadFileOutputGroups(threadId)
  const shownCount = useLoadedCount(threadId, files.length + artifacts.length)
  if (files.length + artifacts.length === 0) return null
  // With 2 files and 1 artifact the label names both and a press opens "files"; with artifacts
  // alone it opens "artifacts". The dataValue stays the same in either case, so the bubble keeps
  // one identity.
  const hasBoth = files.length > 0 && artifacts.length > 0
  const label = hasBoth ? t('Files and artifacts') : files.length > 0 ? t('Files') : t('Artifacts')
  return (
    <DockKindBubble
      kind={files.length > 0 ? 'files' : 'artifacts'}
      dataValue="artifacts"
      label={label}
      showLabel={hasBoth ? t('Show files and artifacts') : undefined}
      icon={<Files />}
      active={active}
    >
      {shownCount}
    </DockKindBubble>
  )
}

function SideChatBubble({ threadId }: { threadId: string }) {
  const sideChat = useSideChatPanelStore(({ entries }) => entries[threadId])
  // A side chat without an existing thread has no status, and so never counts as waiting.
  const status = useThread(sideChat?.existingThreadId)?.status
  // There can be an entry for each thread, but the panel holds a single one, so an open panel
  // makes this bubble active only if its chat began from this thread.
  const isInPanel = useSideChatPanelStore(({ entry }) => entry?.source.id === threadId)
  const active = usePanelStore((panels) => panels.sideChatPanelOpen) && isInPanel
  if (!sideChat) return null
  // While the side chat is hidden, only this bubble shows that its agent is waiting for the user.
  const isWaiting = !active && (status === 'needs_approval' || status === 'needs_reply')
  // Hiding changes just the panel flag and leaves the chat's entry alone, so the bubble remains
  // and the next press can reveal it again.
  const toggle = () =>
    active
      ? usePanelStore.setState({ sideChatPanelOpen: false })
      : void revealSideChat(threadId).catch(showFailure)
  return (
    <ThreadDockBubbleButton
      dataValue="sideChat"
      label={t('Side chat')}
      {...(isWaiting && { tooltip: t('Waiting for your answer') })}
      icon={<MessageCircleQuestion className={isWaiting ? 'text-warning' : ''} />}
      active={active}
      onPress={toggle}
    />
  )
}
