import { notBuiltView } from '../contracts/notBuilt.ts'
import type { Project } from '../contracts/records/projects/project.ts'
import type { DraftSelection } from '../contracts/records/threads/threadConfig.ts'
import type { PaneDropMark } from '../shell/drag/dragData.ts'
import type { ElementRef } from '../shell/drag/usePaneDragTarget.ts'
import type { ProjectAgentStatuses } from '../state/selectors/agentStatuses.ts'
import type { PaneAlign } from '../state/view/paneAlign.ts'
import type { ProjectSubmission, SubmissionOutcome } from '../threads/actions/launch/submission.ts'

export const ThreadDraftView = notBuiltView<
  ProjectAgentStatuses & {
    project: Project
    lastDraftConfig?: DraftSelection | undefined
    onStart: (request: ProjectSubmission) => Promise<SubmissionOutcome>
    compact?: boolean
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
>('new-thread view')
