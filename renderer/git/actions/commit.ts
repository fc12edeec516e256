import {
  getHostAgentStatusLists,
  selectAgentStatusesForLocation,
} from '../../agents/statuses/hostAgentStatuses.ts'
import { agentsAllowedToRead, readerOf } from '../../contracts/records/agents/agentsAllowedToRead.ts'
import type { ProcedurePayload } from '../../contracts/procedures/catalogue.ts'
import type { GitStatusEntry } from '../../contracts/records/git/gitStatus.ts'
import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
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
import { leaveWithThread, showFailure } from '../../frame/toast/showFailure.ts'
import { settleFailure, tellFailure } from '../../frame/toast/subjectFailure.ts'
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
} from '../agents/commitGen.ts'
import { recordAiUsageEvent } from '../agents/usageEvents.ts'
import { rereadGitStatus } from '../rereadGitStatus.ts'
import { getTargetStatus, patchTargetStatus, pathsOf, type ReviewTarget } from '../reviewTarget.ts'
import { getGitReviewPanelState, type SentCommit } from '../useGitReviewActionStore.ts'
import { reportStashOutcome } from './merges.ts'
import { offerFormerText } from './offerFormerText.ts'
import { isOfOpenConflicts, settleOpenConflicts, tellOpenConflicts } from './openConflicts.ts'
import { type ActionPhaseHandle, patchPanel, withActionPhase } from './runPanelAction.ts'
import { needsPush, push } from './sync.ts'
import { tellOfWrittenCommit, type WrittenCommit } from './tellOfWrittenCommit.ts'
import { untilStopped, WritingStopped } from './stopWriting.ts'
import { prepareGitEvent } from './trackGitEvents.ts'
import { whileWriting } from './whileWriting.ts'

type CommitOptions = {
  pushAfter: boolean
  /** Goes on under the same lock once the commit is pushed. */
  afterPush?: (handle: ActionPhaseHandle) => Promise<void>
}

/** What a commit takes, as the user saw it when they pressed. */
type Wanted = { addAll: boolean; shown: string[] | undefined }

/** Commands of git that wait for whatever was changed at each of their steps. */
const STEPWISE: readonly unknown[] = ['rebase', 'am']

/**
 * Commits what is staged, or else all changes. Without a message an agent writes one first, where one can. A message that
 * wasn't committed stays in its field.
 */
export async function commit(review: ReviewTarget, options: CommitOptions): Promise<void> {
  const status = getTargetStatus(review)
  const { staged = [], unstaged = [], conflictFiles = [] } = status ?? {}
  // Changes beside a merge are no part of it. A rebase began without any, and goes on only when none are left. That isn't
  // so of new files: notes that were always there would become a part of the step that had conflicts.
  const isWhole = !status?.mergeInProgress || STEPWISE.includes(status.unfinishedCommand)
  const addAll = status?.staged.length === 0 && isWhole
  const meant = conflictFiles.length > 0 ? unstaged.filter((change) => change.status !== '?') : unstaged
  const shown = status && pathsOf([...(staged.length > 0 ? staged : meant), ...conflictFiles])
  const isBlank = getGitReviewPanelState(review.storeKey).commitMessage.trim() === ''
  const { agentStatuses, provider, disabledAgents } = writersOf(review)
  const generates = isBlank && commitGenCandidates(agentStatuses, provider, disabledAgents).length > 0
  settleFailure(MISSING_MESSAGE)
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
        contents: filled?.contents,
        wasGenerated: generates,
        pushAfter: options.pushAfter,
      })
      let isPushed = false
      try {
        if (options.pushAfter && getTargetStatus(review)?.hasRemote) {
          advance('pushing')
          await withFlag('isSyncing', () => push(review))
          isPushed = true
        }
      } finally {
        if (written) tellOfWrittenCommit(review, written, { isPushed })
      }
      if (isPushed) await options.afterPush?.(handle)
    }).catch((error: unknown) => showCommitFailure(review, error))
    // Also after a failure: a hook may have changed files.
    void rereadGitStatus(review)
  })
  // The line may have broken only for that answer.
  await followCommit(review)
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
  }).catch((error: unknown) => {
    if (!(error instanceof WritingStopped)) showFailure(error)
  })
}

/** Git's own message for a merge fills the field, but never replaces what the user wrote. */
export function takeMergeMessage(review: ReviewTarget, template: string | null): void {
  const { commitMessage, mergeMessageTemplate } = getGitReviewPanelState(review.storeKey)
  if (template === mergeMessageTemplate) return
  if (template === null) {
    // Nobody need resolve its conflicts any more, whoever has ended it, and where.
    withdrawMergeFailure()
    settleOpenConflicts(review)
    withdrawReports({ name: 'gitAbortMerge', args: [{ projectLocation: review.projectLocation }] })
  }
  const isUntouched = commitMessage === '' || commitMessage === mergeMessageTemplate
  patchPanel(review, {
    mergeMessageTemplate: template,
    ...(template === null && { pullStashCommit: null }),
    // The message of a merge that was given up must not end up on the next commit.
    ...(isUntouched && { commitMessage: template ?? '', commitGen: null }),
  })
}

/** The user may long be at something else, so the push is theirs to begin. */
function tellOfMissingPush(status: GitStatusEntry): void {
  if (needsPush(status)) toast.info(t('Your changes are committed, but not pushed yet.'), { timeout: 10_000 })
}

/** Answers the commit if an agent wrote its message. */
async function commitTypedMessage(
  review: ReviewTarget,
  {
    addAll,
    shown,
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
    ...(contents && { contents }),
    ...(stash && { reapplyStashCommit: stash }),
  })
    .catch(async (error: unknown) => {
      const made = isOpen(error) && (await askForOutcome(review, sent))
      if (made) return made
      throw error
    })
    .catch((error: unknown) => settleRefusal(review, error, former))

  // Most of what keeps a merge from its end asks for a commit.
  withdrawMergeFailure()
  // The host knows of changes that were set aside before this window was opened.
  if (before?.mergeInProgress) reportStashOutcome(review, outcome)
  track({ add_all: addAll, auto_generated_message: wasGenerated, push_after: pushAfter })
  const isWritten = commitGen?.text.trim() === message
  if (isWritten) recordAiUsageEvent('commit', commitGen.provider, commitGen.model)
  patchPanel(review, { commitMessage: '', commitGen: null, sentCommit: null })
  // Unless the host has told of the commit already.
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

/** The line broke, or the host was started anew, before it could answer. */
const isOpen = (error: unknown) => isRecord(error) && error.code === OUTCOME_UNKNOWN

/** `former` is a commit that is still looked for: a second press may have been refused because it was made after all. */
function settleRefusal(review: ReviewTarget, error: unknown, former: SentCommit | null = null): never {
  if (!isHostConnectionError(error) && !isOpen(error)) patchPanel(review, { sentCommit: former })
  // Committed all the same: the message belongs to that step, and the next one brings its own.
  if (isRecord(error) && error.code === 'sequence_stopped') patchPanel(review, { commitMessage: '' })
  throw error
}

/** Nothing if there is no such commit yet. Fails like the commit. */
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
 * Finds out what became of a commit whose answer was lost, as when a phone closed the page while a hook took its time. A hook may
 * even outlive its host: call it again when the branch has moved.
 */
export async function followCommit(review: ReviewTarget): Promise<void> {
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
      tellOfWrittenCommit(review, made.commit ?? { subject: subjectOf(sentCommit.message) }, {
        isPushed: false,
      })
    }
    patchPanel(review, { sentCommit: null, ...(isLeft && { commitMessage: '', commitGen: null }) })
    await rereadGitStatus(review)
    const status = getTargetStatus(review)
    if (sentCommit.pushAfter && status) tellOfMissingPush(status)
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
    const { message, contents, ...writer } = await untilStopped(review, (signal) =>
      generateCommitMessageWithFallback({
        ...writersOf(review),
        projectLocation: review.projectLocation,
        language: textLanguage(),
        async invoke(request) {
          signal.throwIfAborted() // The next agent needn't begin.
          const { projectLocation } = review
          const requestId = crypto.randomUUID()
          const cancel = () => ignoreFailure(callHost('cancelCommitMessage', { projectLocation, requestId }))
          signal.addEventListener('abort', cancel)
          return callHost('generateCommitMessage', { ...request, ...options, requestId }).finally(() =>
            signal.removeEventListener('abort', cancel),
          )
        },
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

/** Who writes texts about this checkout, and how. */
export function writersOf({
  project,
  projectLocation,
  worktreePath,
}: Pick<ReviewTarget, 'project' | 'projectLocation' | 'worktreePath'>) {
  const hostId = projectLocation.remoteServerId ?? project.remoteServerId
  const settings = getCommitGenSettings(projectLocation.kind, settingsOfHost(hostId))
  const agents = selectAgentStatusesForLocation(getHostAgentStatusLists(hostId), projectLocation)
  const readers = threadsInWorktree(useAppStore.getState().threads, project.id, worktreePath).map(readerOf)
  return {
    ...settings,
    agentStatuses: settings.provider === 'auto' ? agentsAllowedToRead(agents, readers) : agents,
  }
}

class MissingMessage extends Error {}
const MISSING_MESSAGE = 'commit message'

function showCommitFailure(review: ReviewTarget, error: unknown): void {
  if (error instanceof WritingStopped) return
  if (error instanceof MissingMessage)
    return leaveWithThread(tellFailure(MISSING_MESSAGE, t('Commit message is required')))
  if (isOfOpenConflicts(error)) return tellOpenConflicts(review, error)
  const isPush = getGitReviewPanelState(review.storeKey).actionPhase === 'pushing'
  showFailure(error, {
    ...failureDetails(error),
    // Often the message is what had to be mended.
    identify: OUTDATED_GIT_ERROR.identify,
    settledBy: ['gitAbortMerge'],
    ...(isPush && OUTDATED_GIT_ERROR),
  })
}
