import { useRef, useState } from 'react'
import { isRecord } from '../../../contracts/helpers/isRecord.ts'
import type { PrDetails, PrMergeMethod, PrSummary } from '../../../contracts/records/git/pullRequest.ts'
import type { ProjectLocation } from '../../../contracts/records/projects/location.ts'
import { useSharedSettingsStore } from '../../../contracts/settings/sharedSettingsStore.ts'
import { translateErrorMessage } from '../../../frame/text/describeError.ts'
import { t } from '../../../frame/text/t.ts'
import { withActionPhase } from '../../../git/actions/runPanelAction.ts'
import { type FailureOptions, showFailure } from '../../../frame/toast/showFailure.ts'
import { toast } from '../../../frame/toast/toast.ts'
import { queuePrMergeBaseSync } from '../../../git/actions/mergeBaseSync.ts'
import { hasEdits, hasCommitsNotInPr } from '../../../git/pullRequest/askToPushFirst.ts'
import { callHost } from '../../../runtime/bridge.ts'
import { RemoteRequestError } from '../../../runtime/client/errors.ts'
import {
  forgePullRequestApi,
  prSourceKey,
  pullRequestApi,
} from '../../../state/git/pullRequests/pullRequestApi.ts'
import { refreshBranchPullRequest } from '../../../state/git/pullRequests/refreshBranchPullRequest.ts'
import { branchPrKey, listedPrKey, mainBranchPrKey, prDetailsKey } from '../../../state/git/prKeys.ts'
import { useGitStatusStore } from '../../../state/git/useGitStatusStore.ts'
import { isCheckedOut, isFromUnknownRemote } from './isCheckedOut.ts'
import { isOutcomeUncertainError } from '../../../threads/actions/outcomes/isOutcomeUncertainError.ts'

export type PrPendingAction = 'merge' | 'close' | 'ready' | 'reopen' | 'draft' | 'edit' | 'update'

type Options = {
  projectLocation: ProjectLocation
  /**
   * The folder in which the branch is checked out. After the forge has updated the branch, the new commits
   * are pulled there. Defaults to the project's folder.
   */
  localSyncLocation?: ProjectLocation | undefined
  /** The key of the checkout's lock in `useGitReviewActionStore`. */
  checkoutKey: string
  skipLocalSync?: boolean | undefined
  /** The pull request's key in the git status store. */
  prKey?: string | undefined
  /** The local branch for which the pull request was looked up, if there is one. */
  branch?: string | undefined
  projectId?: string | undefined
  /** Called when the displayed data is outdated. */
  onRefresh: () => void
}

export type PrActions = ReturnType<typeof usePrActions>

/**
 * How long to show an error that asks the user to reload. It can close soon, because the page also reloads
 * itself.
 */
export const RELOADED_TIMEOUT_MS = 10_000

const store = useGitStatusStore.getState

/**
 * All actions that change a pull request. The displayed state changes once the forge has confirmed the
 * change.
 */
export function usePrActions(options: Options) {
  const { projectLocation, checkoutKey, prKey, branch, projectId, onRefresh } = options
  const [pendingAction, setPendingAction] = useState<PrPendingAction | null>(null)
  const [isRefreshing, setRefreshing] = useState(false)
  const lastAction = useRef(0)
  const lastRefresh = useRef(0)

  const current = () => (prKey === undefined ? undefined : (store().prData[prKey] ?? undefined))
  function show(summary: PrSummary): void {
    if (prKey === undefined) return
    const { prData, prDetails, setPrDataBatch } = store()
    const head = (projectId && prDetails[prDetailsKey(projectId, summary.number)]?.headBranch) || branch
    // The list of pull requests and the threads store the same pull request under different keys, so update
    // all of them.
    const keys = Object.keys(prData).filter((key) => prData[key]?.url === summary.url)
    if (projectId && head) keys.push(listedPrKey(projectId, head, summary.number))
    setPrDataBatch(Object.fromEntries([...keys, prKey].map((key) => [key, summary])))
  }
  /**
   * Whether the pull request is still displayed. Compares only the number, repository and account, because a
   * poll may have updated the rest in the meantime.
   */
  const isSamePr = (pr: PrSummary) => {
    const now = current()
    return now?.number === pr.number && prSourceKey(now.source) === prSourceKey(pr.source)
  }
  const withDetails = (number: number, change: (held: PrDetails | undefined) => PrDetails | undefined) => {
    if (projectId === undefined) return
    const key = prDetailsKey(projectId, number)
    const details = change(store().prDetails[key])
    if (details) store().setPrDetails(key, details)
  }

  /**
   * Runs an action on the pull request, if there is one. Shows an error only while the same pull request is
   * still displayed.
   */
  async function run<Result>(
    action: PrPendingAction,
    work: (pr: PrSummary, on: { projectLocation: ProjectLocation; prNumber: number }) => Promise<Result>,
    handleError: (error: unknown) => void = showFailure,
  ): Promise<Result | undefined> {
    const pr = current()
    if (!pr) return undefined
    const own = ++lastAction.current
    setPendingAction(action)
    try {
      return await work(pr, { projectLocation, prNumber: pr.number })
    } catch (error) {
      if (!isSamePr(pr)) return undefined
      handleError(error)
      // Reload the pull request, because the action may have succeeded despite the error.
      if (isOutcomeUncertainError(error)) onRefresh()
      return undefined
    } finally {
      if (lastAction.current === own) setPendingAction(null)
    }
  }

  /**
   * `seenHead` is the newest commit that the user saw when confirming the merge. If it isn't known, the one
   * that is displayed now counts.
   */
  async function handleMergePr(
    method: PrMergeMethod,
    admin: boolean,
    seenHead: string | undefined,
  ): Promise<void> {
    if (current()) useSharedSettingsStore.getState().setPrMergeMethod(method)
    const merge = run(
      'merge',
      async (pr, on) => {
        const api = pullRequestApi(pr.source)
        await api.merge({ ...on, method, admin }, (seenHead ?? pr.headSha) || undefined)
        if (!isSamePr(pr)) return
        // The forge may have put the pull request into a merge queue, so read its state again. If its source
        // is unknown, assume that it was merged.
        const read = pr.source && (await api.details(on).catch(() => undefined))
        if (!isSamePr(pr)) return
        const merged = read?.pr ?? (pr.source ? pr : { ...pr, state: 'merged' })
        show(merged)
        if (read) withDetails(pr.number, () => read.details)
        if (merged.state !== 'merged') toast.info(t("The merge was requested, but isn't done yet."))
        else if (projectId !== undefined) await queuePrMergeBaseSync(projectId, merged)
        onRefresh()
      },
      (error) => tellRefusedMerge(error, method, admin),
    )
    await merge
  }

  function tellRefusedMerge(error: unknown, method: PrMergeMethod, admin: boolean): void {
    const text = translateErrorMessage(error)
    const pr = current()
    // Identify errors about a merge by folder and pull request only. A successful merge then removes the
    // error, even if it used another merge method or a newer commit.
    const identify: FailureOptions['identify'] = ([payload]) =>
      isRecord(payload) && [payload.projectLocation, payload.prNumber]
    if (error instanceof RemoteRequestError && error.code === 'forge_head_changed') {
      // Show the new commits, because the host refuses to merge until the page has them. The error only asks
      // the user to reload, so it can close soon.
      onRefresh()
      return showFailure(error, { identify, timeout: RELOADED_TIMEOUT_MS })
    }
    const mayBypass = !admin && pr?.source?.capabilities.adminMerge !== false
    if (!mayBypass || !ADMIN_MERGE_RETRY_PATTERN.test(text)) return showFailure(error, { identify })
    showFailure(error, {
      identify,
      description: t("An administrator can merge and bypass the branch's rules."),
      actionProps: {
        children: t('Merge as administrator'),
        onPress: () => {
          if (current()?.headSha === pr?.headSha) void handleMergePr(method, true, pr?.headSha)
        },
      },
    })
  }

  /** For simple changes: sends the request to the forge, then shows the new state. */
  async function change(
    action: PrPendingAction,
    ask: (pr: PrSummary, on: { projectLocation: ProjectLocation; prNumber: number }) => Promise<unknown>,
    fields: Partial<PrSummary>,
  ): Promise<void> {
    await run(action, async (pr, on) => {
      await ask(pr, on)
      if (!isSamePr(pr)) return
      show({ ...current()!, ...fields })
      if (action !== 'close') onRefresh()
    })
  }

  type Edit = { title?: string; body?: string; expectedBody?: string }

  /**
   * Returns whether the pull request was changed. Never overwrites a description that was changed elsewhere.
   */
  async function handleEditPr({ title, body, expectedBody }: Edit): Promise<boolean> {
    const newTitle = title?.trim()
    if (newTitle === '' || (newTitle === undefined && body === undefined)) return false
    if (current()?.source?.capabilities.edit === false) return false
    const isEdited = await run('edit', async (pr, on) => {
      const api = pullRequestApi(pr.source)
      const { details } = await api.details(on)
      if (!isSamePr(pr)) return false
      if (expectedBody !== undefined && details.body !== expectedBody) {
        toast.danger(t('The description has changed since you started editing. Copy your text, then reload.'))
        return false
      }
      const texts = { title: newTitle ?? details.title, body: body ?? details.body }
      await api.edit({ ...on, ...texts })
      if (!isSamePr(pr)) return false
      show({ ...current()!, title: texts.title })
      withDetails(pr.number, (held) =>
        held && prSourceKey(held.source) === prSourceKey(pr.source) ? { ...held, ...texts } : undefined,
      )
      onRefresh()
      return true
    })
    return isEdited ?? false
  }

  async function handleUpdatePrBranch(rebase = false): Promise<void> {
    await run('update', async (pr, on) => {
      await pullRequestApi(pr.source).updateBranch({ ...on, rebase })
      if (!isSamePr(pr)) return
      try {
        if (!options.skipLocalSync) await pullUpdated(pr, rebase)
      } finally {
        if (isSamePr(pr)) onRefresh()
      }
    })
  }

  const folder = options.localSyncLocation ?? projectLocation

  /**
   * Returns the checkout's status, or undefined if it has another branch: the user may have switched it, or
   * the pull request comes from a fork whose branch has the same name.
   */
  async function readCheckout(pr: PrSummary) {
    if (isFromUnknownRemote(pr)) return undefined
    const headBranch =
      (projectId && store().prDetails[prDetailsKey(projectId, pr.number)]?.headBranch) || branch
    const status = await callHost('getGitStatus', { projectLocation: folder, detail: 'summary' })
    // If the host has looked up the pull request by the name of this checkout's branch, the checkout belongs
    // to it as long as that branch is checked out.
    const ofCheckout = [checkoutKey, mainBranchPrKey(checkoutKey), branchPrKey(checkoutKey, status.branch)]
    const foundFor = branch ?? (prKey && ofCheckout.includes(prKey) ? headBranch : undefined)
    if (foundFor && status.branch === foundFor) return status
    const branches = projectId === undefined ? undefined : store().branches[projectId]
    const checkout = { ...status, commit: status.headSha }
    return isCheckedOut(checkout, { ...pr, headBranch }, branches) ? status : undefined
  }

  /**
   * Returns whether the checkout has commits or edits that aren't in the pull request, so a merge on the
   * forge wouldn't include them.
   */
  async function findLeftOut(): Promise<'commits' | 'edits' | undefined> {
    const pr = current()
    const checkout = pr && (await readCheckout(pr).catch(() => undefined))
    if (!checkout) return undefined
    if (hasCommitsNotInPr(pr, checkout)) return 'commits'
    return hasEdits(checkout, { isWorktree: checkoutKey !== projectId }) ? 'edits' : undefined
  }

  async function pullUpdated(pr: PrSummary, rebase: boolean): Promise<void> {
    const pull = { projectLocation: folder, remote: pr.headRemote ?? pr.source?.remote ?? 'origin' }
    const work = async () => {
      if (await readCheckout(pr)) await callHost(rebase ? 'gitPullRebase' : 'gitPull', pull)
    }
    await withActionPhase(
      { storeKey: checkoutKey },
      'pulling',
      ({ withFlag }) => withFlag('isSyncing', work),
      { waits: true },
    )
  }

  async function handleRefreshPr(): Promise<void> {
    if (prKey === undefined || !branch || projectId === undefined || isRefreshing) return
    const own = ++lastRefresh.current
    setRefreshing(true)
    await refreshBranchPullRequest({ projectId, projectLocation, prKey, branch })
    if (lastRefresh.current === own) setRefreshing(false)
  }

  return {
    prLoading: pendingAction !== null,
    pendingAction,
    isRefreshing,
    handleMergePr,
    findLeftOut,
    handleClosePr: () =>
      change('close', (pr, on) => pullRequestApi(pr.source).close(on), { state: 'closed' }),
    handleMarkPrReady: () =>
      change('ready', (pr, on) => pullRequestApi(pr.source).ready(on), { state: 'open', isDraft: false }),
    handleReopenPr: () =>
      change('reopen', (pr, on) => pullRequestApi(pr.source).reopen(on), { state: 'open' }),
    async handleConvertPrToDraft(): Promise<void> {
      const source = current()?.source
      if (!source?.account || !source.capabilities.convertToDraft) return
      const draft = { state: 'draft', isDraft: true }
      await change('draft', (_pr, on) => forgePullRequestApi(source).convertToDraft(on), draft)
    },
    handleEditPr,
    handleUpdatePrBranch,
    handleRefreshPr,
  }
}

/** Matches the errors of merges that only the branch's rules block, which an administrator can bypass. */
const ADMIN_MERGE_RETRY_PATTERN = /--admin|base branch policy|not mergeable/i
