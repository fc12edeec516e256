import type { AgentStatus } from '../../contracts/records/agents/agentStatus.ts'
import type { Project } from '../../contracts/records/projects/project.ts'
import type { Thread } from '../../contracts/records/threads/thread.ts'
import type { ThreadBodyProps } from '../pane/paneProps.ts'
import type { ThreadDockState } from '../pane/useThreadDockState.ts'

/** What the docks, chips and bubbles around a composer know of their thread. Each reads what changes often itself. */
export type DockSurroundings = Pick<
  ThreadBodyProps,
  'projectLocation' | 'onSubmitInput' | 'onOpenProjectRelativePath'
> & {
  thread: Thread
  project: Project | undefined
  /** As it holds for the thread's presentation and session. */
  agentStatus: AgentStatus | undefined
  docks: ThreadDockState
  onRestoreComposerFocus: () => void
}
