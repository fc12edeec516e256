import {
  getHostAgentStatusLists,
  selectAgentStatusesForLocation,
} from '../../agents/statuses/hostAgentStatuses.ts'
import { agentsAllowedToRead, readerOf } from '../../contracts/records/agents/agentsAllowedToRead.ts'
import type { GitFileChange, GitStatusEntry } from '../../contracts/records/git/gitStatus.ts'
import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import { isRecord } from '../../contracts/helpers/isRecord.ts'
import { sha256Hex } from '../../contracts/helpers/sha256.ts'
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
import { useGitStatusStore } from '../../state/git/useGitStatusStore.ts'
import { captureProductEvent } from '../../threads/actions/analytics/trackThreadEvents.ts'
import {
  failureDetails,
  OUTDATED_GIT_ERROR,
  withdrawMergeFailure,
} from '../../threads/actions/git/gitErrors.ts'
import { threadsInWorktree } from '../../threads/actions/removal/worktreeGroups.ts'
import {
  commitGenCandidates,
  generateCommitMessageWithFallback,
  getCommitGenSettings,
} from '../agents/commitGen.ts'
import { recordAiUsageEvent } from '../agents/usageEvents.ts'
import { rereadGitStatus } from '../rereadGitStatus.ts'
import { getTargetStatus, patchTargetStatus, pathsOf, type ReviewTarget } from '../reviewTarget.ts'
import { getGitReviewPanelState } from '../useGitReviewActionStore.ts'
import { reportStashOutcome } from './merges.ts'
import { offerFormerText } from './offerFormerText.ts'
import { isOfOpenConflicts, settleOpenConflicts, tellOpenConflicts } from './openConflicts.ts'
import { type ActionPhaseHandle, patchPanel, withActionPhase } from './runPanelAction.ts'
import { needsPush, push } from './sync.ts'
import { untilStopped, WritingStopped } from './stopWriting.ts'
import { prepareGitEvent } from './trackGitEvents.ts'
import { whileWriting } from './whileWriting.ts'

type CommitOptions = {
  pushAfter: boolean
  /** Goes on under the same lock once the commit is pushed. */
  afterPush?: (handle: ActionPhaseHandle) => Promise<void>
}

/** What a commit takes, as the user saw it when they pressed. */
type Contents = { addAll: boolean; shown: string[] | undefined }

/**
 * Commits what is staged, or else all changes. Without a message an agent writes one first, where one can. A message that
 * wasn't committed stays in its field.
 */
export function commit(review: ReviewTarget, options: CommitOptions): Promise<void> {
  forgetCommittedMessage(review)
  const status = getTargetStatus(review)
  const { staged = [], unstaged = [], conflictFiles = [] } = status ?? {}
  // Changes beside a merge are no part of it. A rebase began without any, and goes on only when none are left. That isn't
  // so of new files: notes that were always there would become a part of the step that had conflicts.
  const isWhole = !status?.mergeInProgress || status.unfinishedCommand === 'rebase'
  const addAll = status?.staged.length === 0 && isWhole
  const meant = conflictFiles.length > 0 ? unstaged.filter((change) => change.status !== '?') : unstaged
  const shown = status && pathsOf([...(staged.length > 0 ? staged : meant), ...conflictFiles])
  const isBlank = getGitReviewPanelState(review.storeKey).commitMessage.trim() === ''
  const { agentStatuses, provider, disabledAgents } = writersOf(review)
  const generates = isBlank && commitGenCandidates(agentStatuses, provider, disabledAgents).length > 0
  settleFailure(MISSING_MESSAGE)
  settleOpenConflicts(review)

  return withActionPhase(review, generates ? 'generating-message' : 'committing', async (handle) => {
    const { advance, withFlag } = handle
    let isRefused = false
    await withFlag('isCommitting', async () => {
      if (generates)
        await whileWriting(review, 'commit', () => fillMessageFor(review, { addAll, shown }, handle))
      advance('committing')
      await commitTypedMessage(review, {
        addAll,
        shown,
        wasGenerated: generates,
        pushAfter: options.pushAfter,
      })
      if (!options.pushAfter || !getTargetStatus(review)?.hasRemote) return
      advance('pushing')
      await withFlag('isSyncing', () => push(review))
      await options.afterPush?.(handle)
    }).catch((error: unknown) => {
      isRefused = !isHostConnectionError(error)
      showCommitFailure(review, error)
    })
    // Also after a failure: a hook may have changed files.
    const reread = rereadGitStatus(review)
    // What was staged only for this commit may still seem to be. The next try would take nothing else, and find nothing.
    if (isRefused) await reread
  })
}

/** What is written meanwhile, by an agent say, was neither seen by the user nor is it in the message. */
async function fillMessageFor(
  review: ReviewTarget,
  { addAll, shown }: Contents,
  handle: ActionPhaseHandle,
): Promise<void> {
  const { projectLocation, storeKey, isWorktree } = review
  try {
    if (addAll) {
      // The page or its host may be gone before the answer.
      const waiting = listWaiting(getTargetStatus(review)?.unstaged, shown)
      patchPanel(review, { stagedForMessage: waiting })
      await callHost('gitStageAll', { projectLocation, shown })
      useGitStatusStore.getState().optimisticStageAll(storeKey, isWorktree)
      const staged = await readChanges(review)
        .then(identifyStaged)
        .catch(() => waiting)
      patchPanel(review, { stagedForMessage: staged })
    }
    await fillMessage(review, handle, { isForCommit: true })
  } catch (error) {
    // Should the host be out of reach, it is yet to be done.
    if (addAll) await unstageOwn(review, getGitReviewPanelState(storeKey).stagedForMessage)
    patchPanel(review, { stagedForMessage: null })
    throw error
  }
  patchPanel(review, { stagedForMessage: null })
}

const readChanges = ({ projectLocation }: ReviewTarget) =>
  callHost('getGitStatus', { projectLocation, detail: 'summary' })

/** Of the contents, too: somebody may choose parts of each file (`git add -p`). */
const identifyStaged = ({ staged }: Pick<GitStatusEntry, 'staged'>): string =>
  sha256Hex(staged.map(({ path, revision }) => `${path}|${revision}`).join('\0'))

/** Of thousands of files a part tells enough, and the browser has room for it. */
const MAX_WAITING = 500

/** Files that staging all of `shown` takes whole, each with the time of its last write. */
function listWaiting(unstaged: GitStatusEntry['unstaged'] = [], shown: readonly string[] = []): string[] {
  const wanted = new Set(shown)
  return unstaged
    .filter(({ path, isRepository }) => wanted.has(path) && !isRepository)
    .slice(0, MAX_WAITING)
    .map(identifyWritten)
}

/** Without the version that is staged, which changes with each line that somebody chooses. */
const identifyWritten = ({ path, revision = '' }: GitFileChange): string =>
  `${path}|${revision.slice(revision.indexOf(':') + 1)}`

/** Unless somebody has committed since, or staged something else: then what is staged is theirs. */
async function unstageOwn(review: ReviewTarget, own: string | string[] | null): Promise<void> {
  if (own?.length && !isStillStaged(own, await readChanges(review))) return
  await callHost('gitUnstageAll', { projectLocation: review.projectLocation })
}

function isStillStaged(own: string | string[], changes: GitStatusEntry): boolean {
  if (typeof own === 'string') return own === identifyStaged(changes)
  // Nobody has seen what was staged. But of a file that is as it was then, nothing would be left.
  return !changes.unstaged.some((change) => own.includes(identifyWritten(change)))
}

/** By panel. Until then the note stays: the page may be loaded anew once more before the host has answered. */
const unstaging = new Set<string>()

/**
 * For a page that was loaded anew while the message was written, or has lost its host then, and doesn't go on to the commit. The
 * next one would take only what is still staged, without all that was changed since.
 */
export async function unstageForLostMessage(review: ReviewTarget): Promise<void> {
  const { storeKey, projectLocation } = review
  const { stagedForMessage, actionPhase } = getGitReviewPanelState(storeKey)
  if (stagedForMessage === null || actionPhase || unstaging.has(storeKey) || !getTargetStatus(review)) return
  unstaging.add(storeKey)
  let isOpen = false
  try {
    // The host may still be staging. It does one after the other, and answers this, which stages nothing, only then.
    if (typeof stagedForMessage !== 'string') await callHost('gitStageAll', { projectLocation, shown: [] })
    await unstageOwn(review, stagedForMessage)
  } catch (error) {
    isOpen = isHostConnectionError(error)
  }
  unstaging.delete(storeKey)
  // A commit that has begun meanwhile has a note of its own.
  if (!isOpen && getGitReviewPanelState(storeKey).stagedForMessage === stagedForMessage)
    patchPanel(review, { stagedForMessage: null })
  await rereadGitStatus(review)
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

/**
 * A page that was reloaded while a hook took its time, as phones do with those that nobody looks at, never hears that its commit
 * was made, and neither does one whose host was started anew. The next commit would get the same message.
 */
export function forgetCommittedMessage(review: ReviewTarget): void {
  const { commitMessage, sentCommit, actionPhase } = getGitReviewPanelState(review.storeKey)
  const status = getTargetStatus(review)
  if (!sentCommit || actionPhase || !status || status.headSha === sentCommit.headSha) return
  // A hook may have refused it, and the branch moved by a pull or a switch.
  const isMade =
    status.branch === sentCommit.branch && (status.tracking === '' || status.ahead > sentCommit.ahead)
  patchPanel(review, {
    sentCommit: null,
    ...(isMade && commitMessage.trim() === sentCommit.message && { commitMessage: '', commitGen: null }),
  })
  if (isMade && sentCommit.pushAfter) tellOfMissingPush(status)
}

/** The user may long be at something else, so the push is theirs to begin. */
function tellOfMissingPush(status: GitStatusEntry): void {
  if (needsPush(status)) toast.info(t('Your changes are committed, but not pushed yet.'), { timeout: 10_000 })
}

async function commitTypedMessage(
  review: ReviewTarget,
  { addAll, shown, pushAfter, wasGenerated }: Contents & { pushAfter: boolean; wasGenerated: boolean },
) {
  const { commitMessage, commitGen, pullStashCommit } = getGitReviewPanelState(review.storeKey)
  const message = commitMessage.trim()
  if (!message) throw new MissingMessage()
  const before = getTargetStatus(review)
  const stash = before?.mergeInProgress ? pullStashCommit : null
  const track = prepareGitEvent(review, 'git.commit_created')
  const isAllStaged = addAll && wasGenerated
  const requestId = crypto.randomUUID()
  if (before) {
    const { branch, headSha, ahead, mergeInProgress = false } = before
    const position = { branch, headSha, ahead }
    const toUndo = { isAllStaged: isAllStaged && !mergeInProgress }
    patchPanel(review, { sentCommit: { message, ...position, requestId, pushAfter, ...toUndo } })
  }

  const outcome = await callHost('gitCommit', {
    projectLocation: review.projectLocation,
    message,
    addAll: addAll && !isAllStaged,
    shown,
    requestId,
    ...(stash && { reapplyStashCommit: stash }),
  }).catch((error: unknown) => settleRefusal(review, error))

  // Most of what keeps a merge from its end asks for a commit.
  withdrawMergeFailure()
  // The host knows of changes that were set aside before this window was opened.
  if (before?.mergeInProgress) reportStashOutcome(review, outcome)
  track({ add_all: addAll, auto_generated_message: wasGenerated, push_after: pushAfter })
  if (commitGen?.text.trim() === message) recordAiUsageEvent('commit', commitGen.provider, commitGen.model)
  patchPanel(review, { commitMessage: '', commitGen: null, sentCommit: null })
  // Unless the host has told of the commit already.
  if (before && before.headSha === getTargetStatus(review)?.headSha) {
    patchTargetStatus(review, {
      ahead: before.ahead + 1,
      staged: [],
      ...(before.mergeInProgress && { mergeInProgress: false, conflictFiles: [] }),
      ...(addAll && !isAllStaged && { unstaged: [] }),
    })
  }
}

async function settleRefusal(review: ReviewTarget, error: unknown): Promise<never> {
  const { sentCommit } = getGitReviewPanelState(review.storeKey)
  const isAnswered = !isHostConnectionError(error) && !(isRecord(error) && error.code === OUTCOME_UNKNOWN)
  if (!mayBeMade(error)) patchPanel(review, { sentCommit: null })
  else if (sentCommit && isAnswered) patchPanel(review, { sentCommit: { ...sentCommit, requestId: null } })
  // Committed all the same: the message belongs to that step, and the next one brings its own.
  if (isRecord(error) && error.code === 'sequence_stopped') patchPanel(review, { commitMessage: '' })
  // As the host does with what it has staged itself: the next try is to take what is mended until then.
  else if (sentCommit?.isAllStaged)
    await callHost('gitUnstageAll', { projectLocation: review.projectLocation }).catch(() => undefined)
  throw error
}

/** A page that was loaded anew takes up the commit again that the last one had sent. */
export async function followCommit(review: ReviewTarget): Promise<void> {
  const { sentCommit, actionPhase } = getGitReviewPanelState(review.storeKey)
  if (!sentCommit?.requestId || actionPhase) return
  const { requestId, message, headSha, pushAfter } = sentCommit
  const { projectLocation } = review
  const follow = async () => {
    const request = { projectLocation, requestId, sent: { message, after: headSha } }
    const { made, isMissing } = await callHost('gitCommitOutcome', request).catch((error: unknown) =>
      isProcedureUnknown(error) ? { made: undefined, isMissing: false } : settleRefusal(review, error),
    )
    if (isMissing) {
      // A hook may outlive its host. The next commit on the branch is looked at again.
      const { branch, headSha, ahead } = getTargetStatus(review) ?? sentCommit
      return patchPanel(review, { sentCommit: { ...sentCommit, branch, headSha, ahead } })
    }
    // The branch may still tell.
    if (!made) return patchPanel(review, { sentCommit: { ...sentCommit, requestId: null } })
    reportStashOutcome(review, made)
    const isLeft = getGitReviewPanelState(review.storeKey).commitMessage.trim() === message
    patchPanel(review, { sentCommit: null, ...(isLeft && { commitMessage: '', commitGen: null }) })
    await rereadGitStatus(review)
    const status = getTargetStatus(review)
    if (pushAfter && status) tellOfMissingPush(status)
  }
  await withActionPhase(review, 'committing', ({ withFlag }) =>
    withFlag('isCommitting', follow).catch((error: unknown) => {
      if (!isHostConnectionError(error)) showCommitFailure(review, error)
      void rereadGitStatus(review)
    }),
  )
}

/** Where nothing is left to commit, it may well have been done: by a first press before a reload. */
const MAY_BE_MADE: ReadonlySet<unknown> = new Set([OUTCOME_UNKNOWN, 'nothing_to_commit', 'submodule_changed'])
const mayBeMade = (error: unknown) =>
  isHostConnectionError(error) || (isRecord(error) && MAY_BE_MADE.has(error.code))

function fillMessage(
  review: ReviewTarget,
  { withFlag }: ActionPhaseHandle,
  options: { isForCommit?: true } = {},
) {
  return withFlag('isGenerating', async () => {
    const { message, ...writer } = await untilStopped(review, (signal) =>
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
    return writer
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
