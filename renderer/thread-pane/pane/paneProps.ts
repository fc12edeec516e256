import type { AgentStatus } from '../../contracts/records/agents/agentStatus.ts'
import type { ProjectLocation } from '../../contracts/records/projects/location.ts'
import type { PromptSegment } from '../../contracts/records/threads/promptSegment.ts'
import type { Thread } from '../../contracts/records/threads/thread.ts'
import type { HostFileAccess } from '../../runtime/values/hostFileAccess.ts'
import type { PaneDropMark } from '../../shell/drag/dragData.ts'
import type { ElementRef } from '../../shell/drag/usePaneDragTarget.ts'
import type { PendingThreadLaunch } from '../../state/app/launchSlice.ts'

export type TerminalHandle = { focus: () => void }
export type SubmitInput = (prompt: string, segments?: PromptSegment[]) => Promise<void>

/** Props that the chat and the terminal of a pane both receive, and pass on to the composer. */
export type ThreadBodyProps = Pick<HostFileAccess, 'pickFiles' | 'importFiles'> & {
  threadId: string
  /** Shown until the store has the thread. */
  fallbackThread: Thread
  agentStatus: AgentStatus | undefined
  /** The folder in which the thread's agent works: its worktree, or else the project's folder. */
  projectLocation: ProjectLocation
  hidden?: boolean | undefined
  /** Replaces the usual way of sending a message. */
  onSubmitInput?: SubmitInput | undefined
  onOpenProjectRelativePath?: ((path: string, lineNumber?: number) => void) | undefined
}

/** Props that depend on where the pane is shown, for example in the main window or in a side chat. */
export type ThreadSurfaceProps = Pick<ThreadBodyProps, 'hidden' | 'onSubmitInput'> & {
  paneCount?: number
  paneAlign?: 'left' | 'center' | 'right'
  surface?: 'window'
  /** Hides the header, for a side chat or the sidebar of a browser. */
  chatOnly?: boolean
  headerNeedsTrafficLightPad?: boolean
  /** Must read current values when it is called, because a pane doesn't re-render for a new callback. */
  onClose?: () => void
}

export type ThreadPaneProps = ThreadSurfaceProps &
  Omit<ThreadBodyProps, 'threadId' | 'fallbackThread'> & {
    thread: Thread
    projectName?: string
    isWsl?: boolean
    pendingLaunch: Partial<PendingThreadLaunch>
    installedAgents: readonly AgentStatus[]
    showCloseButton?: boolean
    isDragging?: boolean
    dropIndicator?: PaneDropMark
    dragHandleRef?: ElementRef | undefined
    droppableRef?: ElementRef
    onMarkDone?: (() => void) | undefined
    canContinueInProvider?: boolean
  }

const SHOWN_FIELDS = [
  'id',
  'projectId',
  'title',
  'agentKind',
  'agentInstanceId',
  'worktreePath',
  'presentationMode',
  'done',
] as const satisfies (keyof Thread)[]

const COMPARED_OTHERWISE: ReadonlySet<string> = new Set(['thread', 'onClose', 'onMarkDone'])

/**
 * Whether a pane can skip a re-render. Ignores the thread's status, attention and configuration, because the
 * parts of a pane read those from the store.
 */
export function threadPanePropsEqual(before: ThreadPaneProps, after: ThreadPaneProps): boolean {
  const names = Object.keys({ ...before, ...after }) as (keyof ThreadPaneProps)[]
  return (
    SHOWN_FIELDS.every((field) => before.thread[field] === after.thread[field]) &&
    Boolean(before.onMarkDone) === Boolean(after.onMarkDone) &&
    names.every((name) => COMPARED_OTHERWISE.has(name) || before[name] === after[name])
  )
}
