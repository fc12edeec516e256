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
  /** If omitted, the mode that the user last selected for this agent is used. */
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
    /** If omitted, choosing another project shows the draft of that project. */
    onProjectChange?: (projectId: string) => void
    compact?: boolean
    chatOnly?: boolean
    hideHero?: boolean
    /** Whether the parent already moves the view above a phone's keyboard. */
    isLifted?: boolean
    submitOnEnter?: boolean
    autoFocusComposer?: boolean
    composerVariant?: 'active' | 'draft'
    composerPlaceholder?: string
    submitLabel?: string
    /**
     * Set if the caller stores the draft's agent and configuration. What the user selects here then doesn't
     * change the selection that is stored for the project.
     */
    draftSelection?: { initial: OwnedSelection; onChange: (selection: OwnedSelection) => void }
    /**
     * Set if the caller stores the draft's text and attachments. No other copy of them is stored, not even
     * while the draft is being sent.
     */
    isolatedDraft?: {
      composerId: string
      initialContent?: DraftContent | undefined
      onChange: (content: DraftContent) => void
      /** Returns the local id of the thread that was started from this draft. */
      startedThreadId?: () => string | undefined
    }
    quickComposer?: boolean
    submissionPending?: boolean
    /** Whether the quick composer's window is closing. Its content must not change while it fades out. */
    isLeaving?: boolean
  }

export type AgentChoiceProps = Pick<
  ThreadDraftViewProps,
  'project' | 'agentStatuses' | 'chatOnly' | 'draftSelection' | 'lastDraftConfig' | 'quickComposer'
>
