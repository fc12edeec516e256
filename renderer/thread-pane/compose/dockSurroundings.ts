import type { AgentStatus } from '../../contracts/records/agents/agentStatus.ts'
import type { Project } from '../../contracts/records/projects/project.ts'
import type { Thread } from '../../contracts/records/threads/thread.ts'
import type { ThreadBodyProps } from '../pane/paneProps.ts'
import type { ThreadDockState } from '../pane/useThreadDockState.ts'

/**
 * Data about a thread that the panels, chips and bubbles around its composer share. They read values that
 * change often from the store instead.
 */
export type DockSurroundings = Pick<
  ThreadBodyProps,
  'projectLocation' | 'onSubmitInput' | 'onOpenProjectRelativePath'
> & {
  thread: Thread
  project: Project | undefined
  /**
   * The agent's status with the capabilities that it has in this thread. They differ between chats and
   * terminals.
   */
  agentStatus: AgentStatus | undefined
  docks: ThreadDockState
  onRestoreComposerFocus: () => void
}
