import type { PromptSegment } from '../../../contracts/records/threads/promptSegment.ts'
import type { ClientContext } from '../../../contracts/records/threads/threadInput.ts'
import type {
  DraftSelection,
  PresentationMode,
  ThreadConfig,
} from '../../../contracts/records/threads/threadConfig.ts'

/** The options that the user has chosen for a new thread. */
export type ProjectSubmission = {
  agentKind: string
  config: ThreadConfig
  prompt: string
  segments?: PromptSegment[] | undefined
  threadId?: string | undefined
  existingWorktreePath?: string | undefined
  /** The branch for which the thread gets a new worktree, unless `existingWorktreePath` is set. */
  worktreeBranch?: string | undefined
  worktreeBaseBranch?: string | undefined
  worktreeIsNewBranch?: boolean | undefined
  worktreeTransferUncommitted?: boolean | undefined
  presentationMode?: PresentationMode | undefined
  clientContext?: ClientContext | undefined
  /** False creates the thread without showing it. */
  focus?: boolean | undefined
}

export type SubmissionOptions = {
  /** A new thread joins the group of threads that the window shows, unless this is false. */
  preserveActiveGroup?: boolean | undefined
  replacePaneId?: string | undefined
}

/** `cancelled`: the user removed or archived the thread before its agent ran. */
export type SubmissionOutcome = 'accepted' | 'cancelled'

/** The defaults for the project's next draft. Plan mode isn't kept, because it applies to a single prompt. */
export function launchDraftConfig({
  agentKind,
  config,
  worktreeMode,
}: {
  agentKind: string
  config: ThreadConfig
  worktreeMode: boolean
}): DraftSelection {
  const { model, effort, fast, contextSize, thinking, mode } = config
  const { approvalPolicy, approvalsReviewer, sandboxMode, crew } = config
  return {
    agentKind,
    model,
    ...(effort !== undefined && { effort }),
    ...(fast !== undefined && { fast }),
    ...(contextSize && { contextSize }),
    ...(thinking && { thinking }),
    ...(mode && { mode: mode === 'plan' ? 'agent' : mode }),
    ...(approvalPolicy !== undefined && { approvalPolicy }),
    ...(approvalsReviewer !== undefined && { approvalsReviewer }),
    ...(sandboxMode !== undefined && { sandboxMode }),
    ...(crew !== undefined && { crew }),
    worktreeMode,
  }
}
