import type { PrSummary } from '../../contracts/records/git/pullRequest.ts'
import { enablePrWatchFromDefault } from '../../forge/pull-requests/watch/enablePrWatchFromDefault.ts'
import {
  analyticsEffort,
  analyticsModelFamily,
  analyticsModelId,
  analyticsProviderKind,
} from '../../frame/telemetry/analyticsValues.ts'
import { t } from '../../frame/text/t.ts'
import { showFailure } from '../../frame/toast/showFailure.ts'
import { toast } from '../../frame/toast/toast.ts'
import { copyText } from '../../frame/util/copyText.ts'
import { callHost } from '../../runtime/bridge.ts'
import { useGitStatusStore } from '../../state/git/useGitStatusStore.ts'
import { showGitError } from '../gitErrors.ts'
import { captureProductEvent } from '../../threads/actions/analytics/trackThreadEvents.ts'
import { generatePrSummaryWithFallback, NothingWritten } from '../agents/commitGen.ts'
import { recordAiUsageEvent } from '../agents/usageEvents.ts'
import type { NewPullRequest } from '../pullRequest/newPullRequest.ts'
import { getTargetStatus, type Review } from '../reviewTarget.ts'
import { getGitReviewPanelState, newPullRequestForm } from '../useGitReviewActionStore.ts'
import { canWriteTexts, textLanguage, writersOf } from './commit.ts'
import { offerFormerText } from './offerFormerText.ts'
import { type ActionPhaseHandle, patchPanel, withActionPhase } from './runPanelAction.ts'
import { showWritingFailure, untilStopped, WritingStopped } from './stopWriting.ts'
import { push } from './sync.ts'
import { whileWriting } from './whileWriting.ts'

const formOf = (review: Review, wanted: NewPullRequest) =>
  getGitReviewPanelState(newPullRequestForm(review, wanted).storeKey)

/**
 * Opens a pull request. Without a title, an agent writes title and description first, if one can. Typed texts
 * are kept if this fails. Resolves to false if the user has stopped that agent, to write the texts themselves.
 */
export async function createPullRequest(
  review: Review,
  wanted: NewPullRequest,
  isDraft = false,
): Promise<boolean> {
  const phase = writesFirst(review, wanted) ? 'generating-pr-summary' : 'creating-pr'
  let isStopped = false
  await withActionPhase(review, phase, (handle) =>
    submit(review, wanted, handle, isDraft).catch((error: unknown) => {
      isStopped = error instanceof WritingStopped
      showNotCreated(error)
    }),
  )
  return !isStopped
}

export function pushAndCreatePullRequest(review: Review, wanted: NewPullRequest): Promise<void> {
  return withActionPhase(review, 'pushing', async (handle) => {
    try {
      await handle.withFlag('isSyncing', () => push(review, getTargetStatus(review)?.branch))
    } catch (error) {
      return showGitError(error)
    }
    await openPullRequest(review, wanted, handle)
  })
}

/** Opens a pull request for callers that have already locked the checkout. Never fails. */
export const openPullRequest = (
  review: Review,
  wanted: NewPullRequest,
  handle: ActionPhaseHandle,
): Promise<void> => submit(review, wanted, handle).catch(showNotCreated)

async function submit(
  review: Review,
  wanted: NewPullRequest,
  handle: ActionPhaseHandle,
  isDraft = false,
): Promise<void> {
  const { branch, prKey, defaultTarget } = wanted
  await handle.withFlag('isCreatingPr', async () => {
    const generates = writesFirst(review, wanted)
    // If the user has typed a description without a title, keep it when the agent writes the title.
    const typedBody = formOf(review, wanted).prBody.trim()
    const written = generates
      ? await whileWriting(review, 'pull-request', () =>
          writeSummary(review, wanted, handle, typedBody).catch(ignoreNothingWritten),
        )
      : undefined
    handle.advance('creating-pr')
    const { prTitle, prBody, prGen, prTargetBranch } = formOf(review, wanted)
    const title = prTitle.trim()
    const created: PrSummary = await callHost('ghCreatePr', {
      projectLocation: review.projectLocation,
      branch,
      baseBranch: prTargetBranch ?? defaultTarget,
      title: title || branch,
      body: prBody.trim(),
      isDraft,
    })
    const watch = await enablePrWatchFromDefault({
      project: review.project,
      prNumber: created.number,
      headBranch: branch,
      worktreePath: review.worktreePath,
      source: created.source,
    })
    patchPanel(review, { createdPrWatch: { prNumber: created.number, watch } })
    const writer = written ?? (title && title === prGen?.text.trim() ? prGen : undefined)
    if (writer) recordAiUsageEvent('pr', writer.provider, writer.model)
    captureProductEvent('git.pr_created', () => ({
      auto_generated_message: written !== undefined,
      has_worktree: review.isWorktree,
      is_draft: isDraft,
    }))
    useGitStatusStore.getState().setPrData(prKey, created)
    review.onRefresh()
    const typed = written ? typedBody : [title, prBody.trim()].filter(Boolean).join('\n\n')
    if (typed && onOneLine(created.title) !== onOneLine(title || branch))
      warnOfExistingPullRequest(created.number, typed)
    // The next pull request should use the default target branch again, so clear the chosen one.
    const form = newPullRequestForm(review, wanted)
    patchPanel(form, { prTitle: '', prBody: '', prGen: null, prTargetBranch: null })
  })
}

const showNotCreated = (error: unknown): void =>
  showWritingFailure(error, t("The title and description couldn't be written."))

/** If no agent could write a title, the pull request gets the user's own text and the name of the branch. */
function ignoreNothingWritten(error: unknown): undefined {
  if (!(error instanceof NothingWritten)) throw error
}

const onOneLine = (title: string): string => title.trim().replace(/\s+/g, ' ')

/**
 * Warns that the branch already had a pull request, opened by an agent or a colleague. The form disappears
 * then, so the toast offers to copy the typed text.
 */
function warnOfExistingPullRequest(number: number, typed: string): void {
  toast.warning(
    t("This branch already had a pull request, #{number}. It doesn't contain the text that you wrote.", {
      number,
    }),
    {
      timeout: 0,
      actionProps: {
        children: t('Copy'),
        isCopy: true,
        onPress: () => void copyText(typed).catch(showFailure),
      },
    },
  )
}

/** Lets an agent write the title and description of a new pull request, for the user to check. */
export async function generatePrSummary(review: Review, wanted: NewPullRequest): Promise<void> {
  if (!canWriteTexts(review)) return void toast.danger(t('No agent is available to write the summary.'))
  const { prTitle, prBody, prGen } = formOf(review, wanted)
  const isTyped = prTitle !== (prGen?.text.trim() ?? '') || prBody !== (prGen?.body ?? '')
  await withActionPhase(review, 'generating-pr-summary', async (handle) => {
    await writeSummary(review, wanted, handle)
    if (isTyped && (prTitle + prBody).trim())
      offerFormerText(newPullRequestForm(review, wanted), 'prGen', { prTitle, prBody, prGen })
  }).catch(showNotCreated)
}

const writesFirst = (review: Review, wanted: NewPullRequest): boolean =>
  formOf(review, wanted).prTitle.trim() === '' &&
  !getGitReviewPanelState(review.storeKey).isGeneratingPr &&
  canWriteTexts(review)

function writeSummary(
  review: Review,
  wanted: NewPullRequest,
  { advance, withFlag }: ActionPhaseHandle,
  keptBody = '',
) {
  advance('generating-pr-summary')
  return withFlag('isGeneratingPr', async () => {
    const asked = {
      branch: wanted.branch,
      baseBranch: formOf(review, wanted).prTargetBranch ?? wanted.sourceBranch,
    }
    const written = await untilStopped(review, (askWriter) =>
      generatePrSummaryWithFallback({
        ...writersOf(review),
        projectLocation: review.projectLocation,
        language: textLanguage(),
        invoke: (request) =>
          askWriter((requestId) => callHost('generatePrSummary', { ...request, ...asked, requestId })),
      }),
    )
    const { title, description, provider, model } = written
    patchPanel(newPullRequestForm(review, wanted), {
      prTitle: title.trim(),
      prBody: keptBody || description.trim(),
      prGen: { text: title, body: description.trim(), provider, model },
    })
    captureProductEvent('git.pr_summary_generated', () => ({
      effort: analyticsEffort(writersOf(review).effort),
      has_worktree: review.isWorktree,
      model: analyticsModelId(model),
      model_family: analyticsModelFamily(model),
      provider: analyticsProviderKind(provider),
    }))
    return written
  })
}
