import type { PromptSegment } from '../../../contracts/records/threads/promptSegment.ts'
import type { ClientContext } from '../../../contracts/records/threads/threadInput.ts'
import type {
  DraftSelection,
  PresentationMode,
  ThreadConfig,
} from '../../../contracts/records/threads/threadConfig.ts'

/** What the new-thread view asks for. */
export type ProjectSubmission = {
  agentKind: string
  config: ThreadConfig
  prompt: string
  segments?: PromptSegment[] | undefined
  threadId?: string | undefined
  existingWorktreePath?: string | undefined
  /** With this and no path, the thread gets a worktree of its own. */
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
  /** The pane whose place the new thread takes. */
  replacePaneId?: string | undefined
}

/** `cancelled`: the user removed or archived the thread before its agent ran. */
export type SubmissionOutcome = 'accepted' | 'cancelled'

/** What the next draft of the project starts with. Plan mode is for one prompt only. */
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
