import {
  getHostAgentStatusLists,
  selectAgentStatusesForLocation,
} from '../../agents/statuses/hostAgentStatuses.ts'
import { type Reader, readerOf } from '../../contracts/records/agents/agentsAllowedToRead.ts'
import type { ProcedurePayload } from '../../contracts/procedures/catalogue.ts'
import type { GitStatusEntry } from '../../contracts/records/git/gitStatus.ts'
import { isRecord } from '../../contracts/helpers/isRecord.ts'
import { readSharedSettings } from '../../contracts/settings/sharedSettingsStore.ts'
import {
  analyticsEffort,
  analyticsModelFamily,
  analyticsModelId,
  analyticsProviderKind,
} from '../../frame/telemetry/analyticsValues.ts'
import { generatedTextLanguageName, readSystemLanguages } from '../../frame/text/locales.ts'
import { t } from '../../frame/text/t.ts'
import { closeAfterLeavingThread, showFailure } from '../../frame/toast/showFailure.ts'
import { clearSubjectFailure, showSubjectFailure } from '../../frame/toast/subjectFailure.ts'
import { toast } from '../../frame/toast/toast.ts'
import { settingsOfHost } from '../../remote/settings/hostSettings.ts'
import { callHost } from '../../runtime/bridge.ts'
import { isHostConnectionError, isProcedureUnknown, OUTCOME_UNKNOWN } from '../../runtime/client/errors.ts'
import { withdrawReports } from '../../runtime/failureReports.ts'
import { useAppStore } from '../../state/app/store.ts'
import { captureProductEvent } from '../../threads/actions/analytics/trackThreadEvents.ts'
import { failureDetails, OUTDATED_GIT_ERROR, withdrawMergeFailure } from '../gitErrors.ts'
import { threadsInWorktree } from '../../threads/actions/removal/worktreeGroups.ts'
import {
  commitGenCandidates,
  generateCommitMessageWithFallback,
  getCommitGenSettings,
  NothingWritten,
} from '../agents/commitGen.ts'
import { recordAiUsageEvent } from '../agents/usageEvents.ts'
import { rereadGitStatus } from '../rereadGitStatus.ts'
import {
  getTargetStatus,
  patchTargetStatus,
  pathsOf,
  revisionsOf,
  type ReviewTarget,
} from '../reviewTarget.ts'
import { getGitReviewPanelState, type SentCommit } from '../useGitReviewActionStore.ts'
import { reportStashOutcome } from './merges.ts'
import { offerFormerText } from './offerFormerText.ts'
import { isOfOpenConflicts, settleOpenConflicts, notifyOpenConflicts } from './openConflicts.ts'
import { type ActionPhaseHandle, patchPanel, withActionPhase } from './runPanelAction.ts'
import { needsPush, push } from './sync.ts'
import { notifyCommitted, type WrittenCommit } from './notifyCommitted.ts'
import { showWritingFailure, untilStopped, WritingStopped } from './stopWriting.ts'
import { prepareGitEvent } from './trackGitEvents.ts'
import { whileWriting } from './whileWriting.ts'

type CommitOptions = {
  pushAfter: boolean
  /** Called after the push, while the checkout is still locked. */
  afterPush?: (handle: ActionPhaseHandle) => Promise<void>
}

/** What to commit. `shown` and `asSeen` are what the user saw when pressing the commit button. */
type Wanted = Pick<ProcedurePayload<'gitCommit'>, 'addAll' | 'asSeen'> & { shown: string[] | undefined }

/** Git commands with several steps. Each step continues only once all changes are committed. */
const STEPWISE: readonly unknown[] = ['rebase', 'am']

/**
 * Commits what is staged, or all changes if nothing is. Without a message, an agent writes one first, if any
 * can. If the commit fails, its message stays in the field.
 */
export async function commit(review: ReviewTarget, options: CommitOptions): Promise<void> {
  const status = getTargetStatus(review)
  const { staged = [], unstaged = [], conflictFiles = [] } = status ?? {}
  // If nothing is staged, commit all changes, except during a merge. During a rebase, do commit them all,
  // because its next step requires that none are left. While there are conflicts, leave out new files,
  // because they are probably unrelated notes of the user.
  const isWhole = !status?.mergeInProgress || STEPWISE.includes(status.unfinishedCommand)
  const addAll = status?.staged.length === 0 && isWhole
  const meant = conflictFiles.length > 0 ? unstaged.filter((change) => change.status !== '?') : unstaged
  const included = [...(staged.length > 0 ? staged : meant), ...conflictFiles]
  const shown = status && pathsOf(included)
  const asSeen = status && { branch: status.branch, revisions: revisionsOf(included) }
  const isBlank = getGitReviewPanelState(review.storeKey).commitMessage.trim() === ''
  const generates = isBlank && canWriteTexts(review)
  clearSubjectFailure(MISSING_MESSAGE)
  settleOpenConflicts(review)

  await withActionPhase(review, generates ? 'generating-message' : 'committing', async (handle) => {
    const { advance, withFlag } = handle
    await withFlag('isCommitting', async () => {
      const fill = () =>
        fillMessage(review, handle, { isForCommit: true, ...(addAll && { contentsOf: { shown } }) })
      const filled = generates ? await whileWriting(review, 'commit', fill) : undefined
      advance('committing')
      const written = await commitTypedMessage(review, {
        addAll,
        shown,
        asSeen,
        contents: filled?.contents,
        wasGenerated: generates,
        pushAfter: options.pushAfter,
      })
      let isPushed = false
      try {
        if (options.pushAfter && getTargetStatus(review)?.hasRemote) {
          advance('pushing')
          // During a rebase, no branch is checked out. Git checks it out again after the last step.
          const seenBranch = status?.unfinishedCommand === 'rebase' ? undefined : status?.branch
          await withFlag('isSyncing', () => push(review, seenBranch))
          isPushed = true
        }
      } finally {
        if (written) notifyCommitted(review, written, { isPushed })
      }
      if (isPushed) await options.afterPush?.(handle)
    }).catch((error: unknown) => showCommitFailure(review, error))
    // Read the status even after a failure, because a hook may have changed files.
    void rereadGitStatus(review)
  })
  // If the connection was lost before the host answered, the commit may have been made, so look for it.
  await recoverCommitOutcome(review)
}

export function generateMessage(review: ReviewTarget): Promise<void> {
  const { commitMessage, commitGen, mergeMessageTemplate } = getGitReviewPanelState(review.storeKey)
  const isTyped = ![commitGen?.text, mergeMessageTemplate].includes(commitMessage)
  return withActionPhase(review, 'generating-message', async (handle) => {
    const { provider, model } = await fillMessage(review, handle)
    if (isTyped && commitMessage.trim()) offerFormerText(review, 'commitGen', { commitMessage })
    captureProductEvent('git.commit_message_generated', () => ({
      effort: analyticsEffort(writersOf(review).effort),
      has_worktree: review.isWorktree,
      model: analyticsModelId(model),
      model_family: analyticsModelFamily(model),
      provider: analyticsProviderKind(provider),
    }))
  }).catch((error: unknown) => showWritingFailure(error, t('git.generateMessage.failed')))
}

/**
 * Fills the commit message field with git's own message for a merge, but never replaces what the user wrote.
 */
export function fillMergeMessage(review: ReviewTarget, template: string | null): void {
  const { commitMessage, mergeMessageTemplate } = getGitReviewPanelState(review.storeKey)
  if (template === mergeMessageTemplate) return
  if (template === null) {
    // The merge has ended, here or elsewhere, so its errors are outdated.
    withdrawMergeFailure()
    settleOpenConflicts(review)
    withdrawReports({ name: 'gitAbortMerge', args: [{ projectLocation: review.projectLocation }] })
  }
  const isUntouched = commitMessage === '' || commitMessage === mergeMessageTemplate
  patchPanel(review, {
    mergeMessageTemplate: template,
    ...(template === null && { pullStashCommit: null }),
    // The message of an aborted merge must not end up on the next commit.
    ...(isUntouched && { commitMessage: template ?? '', commitGen: null }),
  })
}

/**
 * Says that the commit isn't pushed yet. Doesn't push it: the user may be busy with something else by now.
 */
function notifyUnpushedCommit(status: GitStatusEntry): void {
  if (needsPush(status)) toast.info(t('Your changes are committed, but not pushed yet.'), { timeout: 10_000 })
}

/**
 * Commits with the message from the field. Returns the commit if an agent wrote that message, so that the
 * user can be shown what it says.
 */
async function commitTypedMessage(
  review: ReviewTarget,
  {
    addAll,
    shown,
    asSeen,
    contents,
    pushAfter,
    wasGenerated,
  }: Wanted & { contents: string | undefined; pushAfter: boolean; wasGenerated: boolean },
): Promise<WrittenCommit | undefined> {
  const {
    commitMessage,
    commitGen,
    pullStashCommit,
    sentCommit: former,
  } = getGitReviewPanelState(review.storeKey)
  const message = commitMessage.trim()
  if (!message) throw new MissingMessage()
  const before = getTargetStatus(review)
  const stash = before?.mergeInProgress ? pullStashCommit : null
  const track = prepareGitEvent(review, 'git.commit_created')
  const requestId = crypto.randomUUID()
  const { branch = '', headSha, ahead = 0 } = before ?? {}
  const sent = { message, requestId, pushAfter, branch, headSha, ahead }
  patchPanel(review, { sentCommit: sent })

  const outcome = await callHost('gitCommit', {
    projectLocation: review.projectLocation,
    message,
    addAll,
    shown,
    requestId,
    // The recorded contents are committed even if the files have changed while the message was written.
    ...(contents ? { contents, asSeen: asSeen && { branch: asSeen.branch } } : { asSeen }),
    ...(stash && { reapplyStashCommit: stash }),
  })
    .catch(async (error: unknown) => {
      const made = isOutcomeUnknown(error) && (await askForOutcome(review, sent))
      if (made) return made
      throw error
    })
    .catch((error: unknown) => settleRefusal(review, error, former))

  // Close the error of the last merge, because most of these errors ask the user to commit something.
  withdrawMergeFailure()
  // The user's changes may have been stashed for this merge, and the commit has now reapplied them. Report
  // whether that worked, even if the merge began before this window was opened.
  if (before?.mergeInProgress) reportStashOutcome(review, outcome)
  track({ add_all: addAll, auto_generated_message: wasGenerated, push_after: pushAfter })
  const isWritten = commitGen?.text.trim() === message
  if (isWritten) recordAiUsageEvent('commit', commitGen.provider, commitGen.model)
  patchPanel(review, { commitMessage: '', commitGen: null, sentCommit: null })
  // Update the displayed status at once instead of waiting for the next read, unless the host has already
  // sent a new status.
  if (before && before.headSha === getTargetStatus(review)?.headSha) {
    patchTargetStatus(review, {
      ahead: before.ahead + 1,
      staged: [],
      ...(before.mergeInProgress && { mergeInProgress: false, conflictFiles: [] }),
      ...(addAll && { unstaged: [] }),
    })
  }
  return isWritten ? (outcome.commit ?? { subject: subjectOf(message) }) : undefined
}

const subjectOf = (message: string) => message.split('\n', 1)[0]!

/**
 * Whether the outcome of a commit is unknown: the connection was lost, or the host restarted before it could
 * answer.
 */
const isOutcomeUnknown = (error: unknown) => isRecord(error) && error.code === OUTCOME_UNKNOWN

/**
 * Rethrows the error of a refused commit. `former` is an earlier commit whose outcome is still unknown.
 * Remember it, because it may have been made, which would explain why this one was refused.
 */
function settleRefusal(review: ReviewTarget, error: unknown, former: SentCommit | null = null): never {
  if (!isHostConnectionError(error) && !isOutcomeUnknown(error)) patchPanel(review, { sentCommit: former })
  // This error means that the commit was made, but a later step of the command, such as a rebase, has
  // stopped. Clear the message, because it belongs to the finished commit.
  if (isRecord(error) && error.code === 'sequence_stopped') patchPanel(review, { commitMessage: '' })
  throw error
}

/**
 * Asks the host what became of a commit. Returns undefined if it hasn't been made yet. Throws if it has
 * failed.
 */
async function askForOutcome({ projectLocation }: ReviewTarget, { requestId, message, headSha }: SentCommit) {
  if (requestId === null) return undefined
  const request = { projectLocation, requestId, sent: { message, after: headSha } }
  const { made } = await callHost('gitCommitOutcome', request).catch((error: unknown) => {
    if (isProcedureUnknown(error)) return { made: undefined }
    throw error
  })
  return made
}

/**
 * Finds out whether a commit was made if its answer was lost, for example because a phone closed the page
 * during a slow hook. Call this again when the branch has moved: a hook may continue after the host has
 * stopped, and still complete the commit.
 */
export async function recoverCommitOutcome(review: ReviewTarget): Promise<void> {
  const { sentCommit, actionPhase } = getGitReviewPanelState(review.storeKey)
  if (!sentCommit?.requestId || actionPhase) return
  const follow = async () => {
    const made = await askForOutcome(review, sentCommit).catch((error: unknown) =>
      settleRefusal(review, error),
    )
    if (!made) return
    reportStashOutcome(review, made)
    const { commitMessage, commitGen } = getGitReviewPanelState(review.storeKey)
    const isLeft = commitMessage.trim() === sentCommit.message
    const isWritten = commitGen?.text.trim() === sentCommit.message
    if (isWritten) {
      recordAiUsageEvent('commit', commitGen.provider, commitGen.model)
      notifyCommitted(review, made.commit ?? { subject: subjectOf(sentCommit.message) }, {
        isPushed: false,
      })
    }
    patchPanel(review, { sentCommit: null, ...(isLeft && { commitMessage: '', commitGen: null }) })
    await rereadGitStatus(review)
    const status = getTargetStatus(review)
    if (sentCommit.pushAfter && status) notifyUnpushedCommit(status)
  }
  await withActionPhase(review, 'committing', ({ withFlag }) =>
    withFlag('isCommitting', follow).catch((error: unknown) => {
      if (!isHostConnectionError(error)) showCommitFailure(review, error)
      void rereadGitStatus(review)
    }),
  )
}

function fillMessage(
  review: ReviewTarget,
  { withFlag }: ActionPhaseHandle,
  options: Pick<ProcedurePayload<'generateCommitMessage'>, 'isForCommit' | 'contentsOf'> = {},
) {
  return withFlag('isGenerating', async () => {
    const { message, contents, ...writer } = await untilStopped(review, (askWriter) =>
      generateCommitMessageWithFallback({
        ...writersOf(review),
        projectLocation: review.projectLocation,
        language: textLanguage(),
        invoke: (request) =>
          askWriter((requestId) => callHost('generateCommitMessage', { ...request, ...options, requestId })),
      }),
    )
    patchPanel(review, { commitMessage: message, commitGen: { text: message, ...writer } })
    return { ...writer, contents }
  })
}

export function textLanguage(): string | undefined {
  const { gitTextLanguage, locale } = readSharedSettings()
  return generatedTextLanguageName(gitTextLanguage, locale, readSystemLanguages())
}

/**
 * Returns the agents of the checkout's host, with the user's settings for writing commit messages and pull
 * requests.
 */
export function writersOf(checkout: Checkout) {
  const { project, projectLocation } = checkout
  const hostId = projectLocation.remoteServerId ?? project.remoteServerId
  const settings = getCommitGenSettings(projectLocation.kind, settingsOfHost(hostId))
  const agentStatuses = selectAgentStatusesForLocation(getHostAgentStatusLists(hostId), projectLocation)
  return { ...settings, agentStatuses, readers: readersOf(checkout) }
}

type Checkout = Pick<ReviewTarget, 'project' | 'projectLocation' | 'worktreePath'>

/** Returns the agents of the checkout's threads, which have read its changes. */
export const readersOf = ({ project, worktreePath }: Omit<Checkout, 'projectLocation'>): Reader[] =>
  threadsInWorktree(useAppStore.getState().threads, project.id, worktreePath).map(readerOf)

/** Whether an agent can write commit messages and pull requests for the checkout. */
export function canWriteTexts(checkout: Checkout): boolean {
  const writers = writersOf(checkout)
  return commitGenCandidates(writers.agentStatuses, writers.provider, writers).length > 0
}

class MissingMessage extends Error {}
const MISSING_MESSAGE = 'commit message'

function showCommitFailure(review: ReviewTarget, error: unknown): void {
  if (error instanceof WritingStopped || error instanceof NothingWritten)
    return showWritingFailure(error, t('git.generateMessage.failed'))
  if (error instanceof MissingMessage)
    return closeAfterLeavingThread(showSubjectFailure(MISSING_MESSAGE, t('Commit message is required')))
  if (isOfOpenConflicts(error)) return notifyOpenConflicts(review, error)
  const isPush = getGitReviewPanelState(review.storeKey).actionPhase === 'pushing'
  showFailure(error, {
    ...failureDetails(error),
    // Identify a failed commit by its checkout, not by its commit message, because users often edit the
    // message before they retry. A successful retry must close this error.
    identify: OUTDATED_GIT_ERROR.identify,
    settledBy: ['gitAbortMerge'],
    ...(isPush && OUTDATED_GIT_ERROR),
  })
}
