import type { ClientContextCapture } from '../../composer/clientContextCapture.ts'
import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import { isSameData } from '../../contracts/helpers/isSameData.ts'
import type { Project } from '../../contracts/records/projects/project.ts'
import type { PromptSegment } from '../../contracts/records/threads/promptSegment.ts'
import { noteFailedCall, withdrawReports } from '../../runtime/failureReports.ts'
import { useAppStore } from '../../state/app/store.ts'
import type { DraftContent } from '../../state/drafts/draftContent.ts'
import { getDraftPaneProjectId } from '../../state/drafts/draftPaneId.ts'
import type { DraftWorktreeSelection } from '../../state/drafts/draftsSlice.ts'
import type { WorkspaceView } from '../../state/view/workspaceView.ts'
import { outcomeOf } from '../../threads/actions/input/deliverThreadInput.ts'
import type { ProjectSubmission } from '../../threads/actions/launch/submission.ts'
import { reportCommandFailure } from '../../threads/actions/outcomes/reportCommandFailure.ts'
import { hostTakesFirstMessages } from '../../threads/actions/outcomes/startThreadOnHost.ts'
import { generateWorktreeBranchName } from '../../threads/actions/worktrees/generateWorktreeBranchName.ts'
import { ports } from '../../threads/ports.ts'
import {
  createClientSubmission,
  discardEarlierAttempts,
  dispatchClientSubmission,
  type PreparedSubmission,
  retireClientSubmission,
} from '../../threads/submissions/send.ts'
import { stageSubmissionAttachments } from '../../threads/submissions/staging.ts'
import { readClientSubmission } from '../../threads/submissions/submissions.ts'
import { movableDraft } from '../../threads/submissions/movableDraft.ts'
import type { DraftLaunchRequest, ThreadDraftViewProps } from './types.ts'
import type { WorktreeMode } from './useDraftSelection.ts'

export type DraftLaunch = {
  project: Project
  /** See `draftIdOf`. */
  draftId: string
  request: DraftLaunchRequest
  content: DraftContent
  /** Whether to skip storing the sent draft. A side chat keeps its own draft, and a voice launch has none. */
  isOffRecord: boolean
  onStart: ThreadDraftViewProps['onStart']
  captureClientContext?: ClientContextCapture | undefined
}

/**
 * Sends a draft to `onStart`. The sent draft is stored, because the view closes long before the host has
 * created the thread. Shows failures to the user, and returns whether the launch was accepted.
 */
export async function submitDraftLaunch(launch: DraftLaunch): Promise<boolean> {
  const { project, draftId, request, content, onStart } = launch
  if (launch.isOffRecord) return (await onStart(request).catch(reportCommandFailure)) === 'accepted'

  // The launch depends on whether the host starts threads by itself. To save time, ask the host now, while
  // the draft is being stored.
  const host = ports.owningHostAdapter(project)
  if (host) ignoreFailure(hostTakesFirstMessages(host))
  const clientContext = launch.captureClientContext?.()
  const viewAtSend = useAppStore.getState().view
  ignoreFailure(clientContext) // A failure is handled at the `await` below.
  const draft = movableDraft(draftId, content)
  // Identifies the launch, so that error messages about earlier attempts are closed when it succeeds.
  const call = { name: 'launch', args: [project.id] }
  let submission: PreparedSubmission | undefined
  try {
    submission = await createClientSubmission({
      kind: 'project',
      ownerId: draftId,
      target: project,
      content,
      segments: request.segments ?? [],
      intent: 'launch',
      configuration: request,
      leavesAtOnce: !request.segments?.some(({ kind }) => NEEDS_UPLOAD.has(kind)),
    })
    if (await uploadAndLaunch(launch, submission, draft, viewAtSend, await clientContext)) {
      withdrawReports(call)
      return true
    }
  } catch (error) {
    noteFailedCall(error, call)
    reportCommandFailure(error)
    // The thread may have started, so don't restore the draft. Its stored copy stays. The next start of the
    // app deletes it if the host has accepted the launch.
    if (isRetirementFailure(error)) return false
  }
  await draft.restore(submission)
  return false
}

/**
 * The parts of a prompt that may have to be uploaded to the thread's host. This includes mentioned threads,
 * because they may be on another machine.
 */
const NEEDS_UPLOAD: ReadonlySet<PromptSegment['kind']> = new Set(['attachment', 'thread'])

async function uploadAndLaunch(
  { project, draftId, request, onStart }: DraftLaunch,
  submission: PreparedSubmission,
  draft: ReturnType<typeof movableDraft>,
  viewAtSend: WorkspaceView,
  clientContext: DraftLaunchRequest['clientContext'],
): Promise<boolean> {
  const { id, isTargetCurrent } = submission
  const segments = await stageSubmissionAttachments(
    project,
    submission.segments,
    `draft-${id}`,
    isTargetCurrent,
  )
  let started: ReturnType<typeof onStart> | undefined
  const sent = await dispatchClientSubmission(submission, () => {
    started = onStart({
      ...request,
      threadId: id,
      clientSubmissionId: id,
      segments: segments.length > 0 ? segments : undefined,
      ...(clientContext && { clientContext }),
      ...(hasGoneElsewhere(project, viewAtSend) && { focus: false }),
    })
    draft.moveTo(submission)
    return outcomeOf(started)
  })
  if (sent.kind !== 'accepted') throw sent.error
  const outcome = await started
  const record = await readClientSubmission(id).catch(() => undefined) // The next app start cleans up.
  if (outcome !== 'accepted' && record?.state !== 'accepted') return false
  if (record) {
    await retireClientSubmission(submission, () => useAppStore.getState().clearDraftContent(draftId))
    ignoreFailure(discardEarlierAttempts(record)) // The user can also discard them.
  }
  return true
}

/**
 * Whether the user has opened another view after sending the draft. Uploading photos can take minutes, and
 * the new thread must not replace what the user is reading or writing after that.
 */
function hasGoneElsewhere({ id }: Project, before: WorkspaceView): boolean {
  const { view } = useAppStore.getState()
  if (view === before || view.kind === 'home') return false
  const showsDraft =
    view.kind === 'thread'
      ? view.panes.some((paneId) => getDraftPaneProjectId(paneId) === id)
      : view.kind === 'draft' && view.projectId === id
  return !showsDraft && !isSameData(view, before)
}

/**
 * Returns the worktree settings of a launch. A worktree or branch that the user has picked has priority over
 * `mode`.
 */
export function worktreeRequestFields(
  mode: WorktreeMode,
  chosen: DraftWorktreeSelection | undefined,
  defaultBase: string | undefined,
): Partial<ProjectSubmission> {
  if (!(chosen?.isWorktree ?? mode !== 'none')) return {}
  if (chosen?.worktreePath)
    return { existingWorktreePath: chosen.worktreePath, worktreeBranch: chosen.branch }
  const worktreeBaseBranch = chosen?.baseBranch || defaultBase
  return {
    worktreeBranch: generateWorktreeBranchName(),
    ...(worktreeBaseBranch && { worktreeBaseBranch }),
    worktreeIsNewBranch: true,
    ...(mode === 'new-with-changes' && { worktreeTransferUncommitted: true }),
  }
}

const isRetirementFailure = (error: unknown) =>
  error instanceof Error && 'code' in error && error.code === 'client_draft_retirement_failed'
