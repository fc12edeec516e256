import type { Project } from '../../contracts/records/projects/project.ts'
import type {
  DraftSelection,
  PresentationMode,
  ThreadConfig,
} from '../../contracts/records/threads/threadConfig.ts'
import type { PaneDropMark } from '../../shell/drag/dragData.ts'
import type { ElementRef } from '../../shell/drag/usePaneDragTarget.ts'
import type { DraftContent } from '../../state/drafts/draftContent.ts'
import type { ProjectAgentStatuses } from '../../state/selectors/agentStatuses.ts'
import type { PaneAlign } from '../../state/view/paneAlign.ts'
import type { ProjectSubmission, SubmissionOutcome } from '../../threads/actions/launch/submission.ts'

export type DraftLaunchRequest = ProjectSubmission & { clientSubmissionId?: string }

export type OwnedSelection = {
  agentKind: string
  agentInstanceId?: string | undefined
  config: ThreadConfig
  /** Otherwise that of the last new thread. */
  presentationMode?: PresentationMode | undefined
}

export type DraftPaneProps = {
  paneId?: string
  paneCount?: number
  paneAlign?: PaneAlign
  showCloseButton?: boolean
  onClose?: () => void
  isDragging?: boolean
  dropIndicator?: PaneDropMark
  headerNeedsTrafficLightPad?: boolean
  droppableRef?: ElementRef
  dragHandleRef?: ElementRef | undefined
}

export type ThreadDraftViewProps = Pick<ProjectAgentStatuses, 'agentStatuses' | 'importFiles'> &
  DraftPaneProps & {
    project: Project
    isDetectingAgents?: boolean
    pickFiles?: (() => Promise<string[] | null>) | undefined
    lastDraftConfig?: DraftSelection | undefined
    onStart: (request: DraftLaunchRequest) => Promise<SubmissionOutcome>
    /** Without it, the switcher shows the other project's draft itself. */
    onProjectChange?: (projectId: string) => void
    compact?: boolean
    chatOnly?: boolean
    hideHero?: boolean
    /** What stands around the view rises above a phone's keyboard by itself. */
    isLifted?: boolean
    submitOnEnter?: boolean
    autoFocusComposer?: boolean
    composerVariant?: 'active' | 'draft'
    composerPlaceholder?: string
    submitLabel?: string
    /** The caller keeps agent and configuration; the project's are left alone. */
    draftSelection?: { initial: OwnedSelection; onChange: (selection: OwnedSelection) => void }
    /** The caller keeps the content, and the launch goes to `onStart` without a record of it. */
    isolatedDraft?: {
      composerId: string
      initialContent?: DraftContent | undefined
      onChange: (content: DraftContent) => void
      /** The thread that it has become, by its own id. */
      startedThreadId?: () => string | undefined
    }
    quickComposer?: boolean
    submissionPending?: boolean
    /** It is being hidden, and stays as it is. */
    isLeaving?: boolean
  }

/** As much of a draft as choosing an agent needs. */
export type AgentChoiceProps = Pick<
  ThreadDraftViewProps,
  'project' | 'agentStatuses' | 'chatOnly' | 'draftSelection' | 'lastDraftConfig'
>
