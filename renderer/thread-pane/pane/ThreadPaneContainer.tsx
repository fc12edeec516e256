import { useHostRight } from '../../projects/machines/useHostRight.ts'
import { useMemo } from 'react'
import { useHostAgentStatuses } from '../../agents/statuses/hostAgentStatuses.ts'
import { useExperimentsStore } from '../../state/app/useExperimentsStore.ts'
import type { Project } from '../../contracts/records/projects/project.ts'
import type { Thread } from '../../contracts/records/threads/thread.ts'
import { EmptyState } from '../../frame/controls/EmptyState.tsx'
import { t } from '../../frame/text/t.ts'
import { resolveHostFileAccess } from '../../runtime/values/hostFileAccess.ts'
import { HasSidePanelContext } from '../../shell/chrome/panelContexts.ts'
import { useIsPaneDragged, usePaneDropIndicator } from '../../shell/drag/dragState.ts'
import { usePaneDragTarget } from '../../shell/drag/usePaneDragTarget.ts'
import { useInstalledAgentStatuses } from '../../state/selectors/agentStatuses.ts'
import { useProject, useThread } from '../../state/selectors/records.ts'
import { usePendingThreadLaunch } from '../../state/selectors/threads.ts'
import { toggleThreadDoneCommand } from '../../threads/actions/catalog/threadCommands.ts'
import { resolveWorktreeLocation } from '../../threads/actions/input/locateThread.ts'
import type { ThreadBodyProps, ThreadSurfaceProps } from './paneProps.ts'
import { ThreadPane } from './ThreadPane.tsx'
import { projectLabel } from '../../projects/projectLabel.ts'

export type ThreadPaneContainerProps = ThreadSurfaceProps &
  Pick<ThreadBodyProps, 'onOpenProjectRelativePath'> & {
    threadId: string
    /** Whether to offer to continue the thread with another agent. Only the main window can do that. */
    canContinueInProvider?: boolean
  }

/** The pane of a thread, for every window or panel that shows one. */
export function ThreadPaneContainer({ threadId, ...props }: ThreadPaneContainerProps) {
  const thread = useThread(threadId)
  const project = useProject(thread?.projectId)
  if (!thread || !project) return null
  return (
    <HasSidePanelContext value={!props.chatOnly && props.surface !== 'window'}>
      <BoundPane key={threadId} thread={thread} project={project} {...props} />
    </HasSidePanelContext>
  )
}

function BoundPane({
  thread,
  project,
  ...surface
}: Omit<ThreadPaneContainerProps, 'threadId'> & { thread: Thread; project: Project }) {
  const { id: threadId, worktreePath, groupId, agentKind } = thread
  const { location, remoteServerId } = project
  const projectLocation = useMemo(
    () => resolveWorktreeLocation(location, worktreePath),
    [location, worktreePath],
  )
  const agentStatus = useHostAgentStatuses(remoteServerId, location).find(({ kind }) => kind === agentKind)
  const installedAgents = useInstalledAgentStatuses({ remoteServerId, projectLocation: location })
  const pendingLaunch = usePendingThreadLaunch(threadId)
  const experimentStatus = useExperimentsStore(({ experiments }) =>
    groupId === undefined ? undefined : experiments[groupId]?.status,
  )
  const isCandidate = experimentStatus !== undefined
  // The worktree also counts as gone if it couldn't be created.
  const isWorktreeGone = useExperimentsStore(({ experiments }) =>
    experiments[groupId ?? '']?.candidates.some(
      (one) => one.threadId === threadId && one.worktreeState === 'removed',
    ),
  )
  // The worktrees of an experiment are removed once the best result is merged, so a candidate can only wait for
  // its worktree while the experiment is running.
  const awaitsWorktree = experimentStatus === 'running' && !worktreePath
  const handleRendered = (surface.paneCount ?? 1) > 1 && !awaitsWorktree
  const mayOperate = useHostRight(thread.remoteServerId, 'session:operate')
  const { paneElementRef, dragHandleRef } = usePaneDragTarget({ paneId: threadId, handleRendered })
  const isDragging = useIsPaneDragged(threadId)
  const dropIndicator = usePaneDropIndicator(threadId)

  if (awaitsWorktree) {
    const title = isWorktreeGone
      ? t('This candidate has no worktree to work in.')
      : t("This candidate's worktree isn't ready yet.")
    return <EmptyState title={title} />
  }
  const { pickFiles, importFiles } = resolveHostFileAccess(thread)
  return (
    <ThreadPane
      {...surface}
      canContinueInProvider={surface.canContinueInProvider && !isCandidate}
      thread={thread}
      agentStatus={agentStatus}
      installedAgents={installedAgents}
      projectLocation={projectLocation}
      projectName={projectLabel(project)}
      isWsl={location.kind === 'wsl'}
      pendingLaunch={pendingLaunch}
      showCloseButton={surface.surface !== 'window'}
      isDragging={isDragging}
      dropIndicator={dropIndicator}
      droppableRef={paneElementRef}
      dragHandleRef={handleRendered ? dragHandleRef : undefined}
      pickFiles={pickFiles}
      importFiles={importFiles}
      onMarkDone={isCandidate || !mayOperate ? undefined : () => toggleThreadDoneCommand(threadId)}
    />
  )
}
