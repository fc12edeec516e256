/*
 * Collects what is known about one thread and turns it into a map from dock id to rendered
 * section. The counts, lists and snapshots read at the top decide which sections get an element;
 * thread info and context get one regardless. A section with nothing to show keeps its key but
 * holds a falsy value, so a caller has to test the value and not whether the key exists. The
 * collapsed state of the vision section also lives here, because it controls what is fetched for
 * that section.
 */
import { File, FileBox, Files, Package } from 'lucide-react'
import { type ReactNode, useState } from 'react'
import type { ThreadDockId } from '../../contracts/settings/threadDocksOrder.ts'
import { crewBindingFromConfig } from '../../contracts/records/agents/crewBinding.ts'
import type { Thread } from '../../contracts/records/threads/thread.ts'
import { t } from '../../frame/text/t.ts'
import { useThreadDockSummary } from '../../state/docks/threadDocks.ts'
import { useThreadFileOutputGroups } from '../../state/docks/threadFileOutputs.ts'
import { useProject } from '../../state/selectors/records.ts'
import { BackgroundTasksDock } from '../../thread-pane/docks/backgroundTasks/BackgroundTasksDock.tsx'
import { GoalDock } from '../../thread-pane/docks/goal/GoalDock.tsx'
import { TodoDock } from '../../thread-pane/docks/TodoDock.tsx'
import { useThreadDockState } from '../../thread-pane/pane/useThreadDockState.ts'
import { SubAgentDock } from '../../thread-pane/sub-agents/SubAgentDock.tsx'
import { resolveWorktreeLocation } from '../../threads/actions/input/locateThread.ts'
import { useThreadMediaCount } from '../../timeline/media/collection/threadMedia.ts'
import { ThreadUsageDock } from '../../usage/thread/ThreadUsageDock.tsx'
import { useThreadUsageDockData } from '../../usage/thread/useThreadUsage.ts'
import { DOCK_TITLES } from './dockTitles.ts'
import { ThreadContextDock } from './ThreadContextDock.tsx'
import { ThreadGalleryDock } from './ThreadGalleryDock.tsx'
import { ThreadInfoDock } from './ThreadInfoDock.tsx'
import { ThreadOutputLinksDock } from './ThreadOutputLinksDock.tsx'
import { ComputerUseVisionDock } from './vision/ComputerUseVisionDock.tsx'
import { useAgentVision } from './vision/useAgentVision.ts'

/** Returns the sections of the thread's overview, such as its plan and pictures. Empty ones are left out. */
export function useThreadDocks(thread: Thread, visible: boolean): Partial<Record<ThreadDockId, ReactNode>> {
  const threadId = thread.id
  const project = useProject(thread.projectId)
  // Has to run before the summary, which takes the goal and to-do states as input. The goal and
  // plan docks get their content from the summary but their callbacks from here.
  const state = useThreadDockState(threadId)
  const { goal, plan, agentCount, backgroundTaskCount } = useThreadDockSummary(
    threadId,
    state.goalDockState,
    state.todoDockState,
  )
  const { files, artifacts } = useThreadFileOutputGroups(threadId)
  const usage = useThreadUsageDockData(thread)
  const mediaCount = useThreadMediaCount(threadId)
  // A crew binding is enough to show the agents section, even while the agent count is 0.
  const crewBinding = crewBindingFromConfig(thread.config)
  const projectLocation = project && resolveWorktreeLocation(project.location, thread.worktreePath)
  const [isVisionCollapsed, setVisionCollapsed] = useState(false)
  // While the dock is collapsed, the preview flag is false, so the host is polled without asking
  // for pictures and no stream is started. A change of either flag ends the current following and,
  // if the docks are visible, starts a new one. The last snapshot is kept meanwhile, so the
  // section doesn't vanish when `visible` turns false.
  const vision = useAgentVision(thread, visible, !isVisionCollapsed)
  return {
    vision: vision && (
      <ComputerUseVisionDock
        thread={thread}
        vision={vision}
        collapsed={isVisionCollapsed}
        onCollapsedChange={setVisionCollapsed}
      />
    ),
    goal: goal && (
      <GoalDock threadId={threadId} state={goal} placement="right" onDismiss={state.onGoalDockDismiss} />
    ),
    plan: plan && (
      <TodoDock
        state={plan}
        placement="right"
        collapsed={state.todoDockCollapsed}
        onCollapsedChange={state.onTodoDockCollapsedChange}
        onRetire={state.onTodoDockRetire}
      />
    ),
    agents: (agentCount > 0 || crewBinding) && (
      <SubAgentDock
        threadId={threadId}
        crewBinding={crewBinding}
        projectLocation={projectLocation}
        placement="right"
      />
    ),
    backgroundTasks: backgroundTaskCount > 0 && <BackgroundTasksDock threadId={threadId} placement="right" />,
    images: mediaCount > 0 && <ThreadGalleryDock threadId={threadId} visible={visible} />,
    files: files.length > 0 && (
      <ThreadOutputLinksDock
        items={files}
        thread={thread}
        title={t(DOCK_TITLES.files)}
        icon={Files}
        rowIcon={File}
      />
    ),
    artifacts: artifacts.length > 0 && (
      <ThreadOutputLinksDock
        items={artifacts}
        thread={thread}
        title={t(DOCK_TITLES.artifacts)}
        icon={Package}
        rowIcon={FileBox}
      />
    ),
    info: <ThreadInfoDock thread={thread} />,
    context: <ThreadContextDock thread={thread} />,
    usage: usage && <ThreadUsageDock usage={usage} />,
  }
}
