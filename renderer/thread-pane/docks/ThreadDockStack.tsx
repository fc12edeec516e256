/*
 * Builds the single scrolling column of panels between the conversation and the composer. Store
 * data and the surroundings decide which panels have something to show, and the placement setting
 * decides whether the movable ones appear here. The context panel, notices, errors and action
 * panels stay in this column wherever the others are.
 */
import type { ReactNode } from 'react'
import { crewBindingFromConfig } from '../../contracts/records/agents/crewBinding.ts'
import { useAppStore } from '../../state/app/store.ts'
import { useThreadDockSummary } from '../../state/docks/threadDocks.ts'
import type { DockSurroundings } from '../compose/dockSurroundings.ts'
import { ThreadNotice } from '../compose/notices/ThreadNotice.tsx'
import { ThreadSignInNotice } from '../compose/notices/ThreadSignInNotice.tsx'
import { SubAgentDock } from '../sub-agents/SubAgentDock.tsx'
import { BackgroundTasksDock } from './backgroundTasks/BackgroundTasksDock.tsx'
import { ContextDock } from './context/ContextDock.tsx'
import { useContextUsageSummary } from './context/useContextUsageSummary.ts'
import { ErrorDocks } from './ErrorDock.tsx'
import { GoalDock } from './goal/GoalDock.tsx'
import { ThreadActionDocks } from './ThreadActionDocks.tsx'
import { TodoDock } from './TodoDock.tsx'

type Props = DockSurroundings & {
  isContextOpen: boolean
  onCloseContextDock: () => void
  /** Rendered below all other panels, next to the composer. */
  children?: ReactNode
}

/**
 * The panels above the composer. The more a panel asks of the user, the closer it is to the composer, where
 * it stays visible.
 */
export function ThreadDockStack({ isContextOpen, onCloseContextDock, children, ...surroundings }: Props) {
  const { thread, agentStatus, projectLocation, docks } = surroundings
  const threadId = thread.id
  const crewBinding = crewBindingFromConfig(thread.config)
  // May have no value, so an open context panel is rendered only once there is a summary to show.
  const context = useContextUsageSummary(thread, agentStatus)
  const pendingSteer = useAppStore((state) => state.pendingSteerByThreadId[threadId])
  // The counts and states for the four movable panels. Goal and plan are also used as the panels'
  // state, so a falsy value both hides the panel and passes over it in the search for the first
  // one.
  const { goal, plan, agentCount, backgroundTaskCount } = useThreadDockSummary(
    threadId,
    docks.goalDockState,
    docks.todoDockState,
  )
  // Unlike the other movable panels, the sub-agent panel stays mounted when this is false and gets
  // `registrationOnly` instead.
  const isHere = docks.docksPlacement === 'composer'
  // The first panel that can be moved to the side has the button that moves them all.
  const first = [agentCount, backgroundTaskCount, goal, plan].findIndex(Boolean)
  // The indexes compared with `first` follow the order of the array above. With no agents or tasks
  // but a goal and a plan, `first` is 2, so the goal has the button and the plan doesn't. The
  // reversed outer column makes scrolling start at the bottom, which keeps the panels next to the
  // composer in view when the rest overflows. With a root font size of 16px, a window 1000px high
  // allows min(620, 800) = 620px, and one 400px high allows min(248, 200) = 200px.
  return (
    <div className="flex max-h-[min(62vh,calc(100vh-12.5rem))] flex-col-reverse overflow-y-auto overscroll-contain">
      <div className="flex flex-col">
        {agentCount > 0 && (
          <SubAgentDock
            threadId={threadId}
            projectLocation={projectLocation}
            crewBinding={crewBinding}
            registrationOnly={!isHere}
            placement="composer"
            showPlacementToggle
          />
        )}
        {isHere && (
          <BackgroundTasksDock threadId={threadId} placement="composer" showPlacementToggle={first === 1} />
        )}
        {isContextOpen && context && (
          <ContextDock
            summary={context}
            threadId={threadId}
            crewBinding={crewBinding}
            onClose={onCloseContextDock}
          />
        )}
        <ThreadNotice thread={thread} />
        <ErrorDocks threadId={threadId} errors={docks.errorDockStates} onDismiss={docks.onDismissError} />
        {isHere && goal && (
          <GoalDock
            threadId={threadId}
            state={goal}
            placement="composer"
            showPlacementToggle={first === 2}
            onDismiss={docks.onGoalDockDismiss}
          />
        )}
        {isHere && plan && (
          <TodoDock
            state={plan}
            placement="composer"
            collapsed={docks.todoDockCollapsed}
            showPlacementToggle={first === 3}
            onCollapsedChange={docks.onTodoDockCollapsedChange}
            onRetire={docks.onTodoDockRetire}
          />
        )}
        <ThreadSignInNotice {...surroundings} />
        <ThreadActionDocks {...surroundings} pendingSteer={pendingSteer} />
        {children}
      </div>
    </div>
  )
}
