import {
  CircleCheck,
  ExternalLink,
  GitBranch,
  GitMerge,
  GitPullRequestClosed,
  Eye,
  RefreshCw,
  ShieldOff,
} from 'lucide-react'
import { useEffect, useRef } from 'react'
import type { PrMergeMethod } from '../../contracts/records/git/pullRequest.ts'
import { mergeMethodLabel } from '../../forge/pull-requests/actions/mergeMethods.ts'
import { type PrActions, usePrActions } from '../../forge/pull-requests/actions/usePrActions.ts'
import { useMergeBypass } from '../../forge/pull-requests/actions/useMergeBypass.ts'
import { usePrMergeState } from '../../forge/pull-requests/actions/usePrMergeState.ts'
import { ChangeCounts } from '../../forge/pull-requests/parts/ChangeCounts.tsx'
import { PrWatchControl } from '../../forge/pull-requests/watch/PrWatchControl.tsx'
import { usePrDetails, usePrSummary } from '../../forge/pull-requests/scope/usePrSummary.ts'
import { IconButton } from '../../frame/controls/IconButton.tsx'
import { t } from '../../frame/text/t.ts'
import { openExternalWithToast } from '../../runtime/values/links.ts'
import { prDetailsKey } from '../../state/git/prKeys.ts'
import { checksOfHead, combineChecksStatus } from '../../state/git/pullRequests/ciChecks.ts'
import { usePanelStore } from '../../state/panels/usePanelStore.ts'
import { patchPanel } from '../actions/runPanelAction.ts'
import { type Choice, SplitButton } from '../commit/SplitButton.tsx'
import type { Review } from '../reviewTarget.ts'
import { useGitReviewPanelState } from '../useGitReviewActionStore.ts'
import { isReadyToMerge } from './askToPushFirst.ts'
import { PrChecksSummary } from './PrChecksSummary.tsx'

type Props = { review: Review; prKey: string; branch: string }

/** The state of the branch's pull request, and the next action for it. */
export function PrStatusRow({ review, prKey, branch }: Props) {
  const { project, projectLocation, worktreePath, storeKey } = review
  const summary = usePrSummary(prKey)
  const detailsKey = summary ? prDetailsKey(project.id, summary.number) : undefined
  const details = usePrDetails(detailsKey)
  const merge = usePrMergeState(prKey, detailsKey, project.id)
  const { isCreatingPr, createdPrWatch } = useGitReviewPanelState(storeKey)
  const actions = usePrActions({
    projectLocation: project.location,
    localSyncLocation: projectLocation,
    checkoutKey: storeKey,
    prKey,
    branch,
    projectId: project.id,
    onRefresh: review.onRefresh,
  })
  const { state, tone, statusLabel } = merge
  const isLive = state === 'open' || state === 'draft'
  const checks = checksOfHead(summary, details)
  // When this key changes, the details may be outdated and are loaded again, because polls only update the
  // summary.
  const news = summary && [detailsKey, summary.headSha, summary.checksStatus].join(' ')
  const isOld = !checks || combineChecksStatus(checks, undefined) !== summary?.checksStatus
  useDetailsOnDemand(news, isOld && isLive && !actions.isRefreshing, actions)
  if (!summary) return null

  const { number, url, title, baseBranch } = summary
  const isBusy = isCreatingPr || actions.prLoading
  const openReview = () =>
    usePanelStore.getState().setPrReviewContext({
      projectId: project.id,
      prNumber: number,
      prKey,
      ...(worktreePath && { worktreePath }),
    })
  return (
    <section aria-label={t('Pull request')} className="flex flex-col gap-1.5 border-b border-separator pb-2">
      <div className="flex min-w-0 items-center gap-1.5 text-sm">
        <span className={`flex shrink-0 items-center gap-1.5 text-xs font-medium ${tone}`}>
          <span aria-hidden className="size-2 rounded-full bg-current" />
          {statusLabel}
        </span>
        <button
          type="button"
          title={title}
          disabled={!url}
          className="group flex min-w-0 flex-1 items-center gap-1 text-left hover:underline"
          onClick={() => openExternalWithToast(url)}
        >
          <span className="truncate">
            #{number} {title}
          </span>
          <ExternalLink aria-hidden className="size-3 shrink-0 text-muted" />
        </button>
        {isLive && (
          <>
            <IconButton
              size="sm"
              label={t('Refresh')}
              isDisabled={actions.isRefreshing}
              onPress={() => void actions.handleRefreshPr()}
            >
              <RefreshCw className={actions.isRefreshing ? 'motion-safe:animate-spin' : ''} />
            </IconButton>
            {details?.headBranch && (
              <PrWatchControl
                projectId={project.id}
                prNumber={number}
                headBranch={details.headBranch}
                worktreePath={worktreePath}
                source={details.source ?? summary.source}
                autoFixAvailable={merge.capabilities?.autoFix}
                autoMergeAvailable={merge.capabilities?.autoMerge}
                onRefreshPr={() => void actions.handleRefreshPr()}
                {...(createdPrWatch?.prNumber === number &&
                  createdPrWatch.watch && {
                    initialWatch: createdPrWatch.watch,
                    onInitialWatchUsed: () => patchPanel(review, { createdPrWatch: null }),
                  })}
              />
            )}
            <IconButton size="sm" label={t('Open the review')} onPress={openReview}>
              <Eye />
            </IconButton>
          </>
        )}
      </div>
      <div className="flex min-w-0 items-center gap-2 text-xs text-muted">
        <span
          role="img"
          aria-label={t('Base branch {baseBranch}', { baseBranch })}
          className="flex min-w-0 items-center gap-1"
        >
          <GitBranch aria-hidden className="size-3.5 shrink-0" />
          <span className="truncate font-mono">{baseBranch}</span>
        </span>
        {details && (
          <>
            <ChangeCounts additions={details.additions} deletions={details.deletions} />
            {checks && (
              <span className="ml-auto">
                <PrChecksSummary
                  checks={checks}
                  projectId={project.id}
                  source={details.source ?? summary.source}
                />
              </span>
            )}
          </>
        )}
      </div>
      {state === 'draft' && (
        <DraftActions actions={actions} isBusy={isBusy} canMarkReady={merge.capabilities?.draft !== false} />
      )}
      {/* The key resets the permission to bypass merge rules: the user gives it for one pull request only. */}
      {state === 'open' && (
        <OpenActions
          key={`${prKey}#${number}`}
          actions={actions}
          isBusy={isBusy}
          merge={merge}
          onMerge={async (method, asAdmin) => {
            // Merge only what the user has confirmed. While the question is open, somebody may push new commits,
            // and an agent may switch to the branch of another pull request.
            if (await isReadyToMerge(review, summary, mergeMethodLabel(method)))
              await actions.handleMergePr(method, asAdmin, summary.headSha)
          }}
        />
      )}
    </section>
  )
}

/**
 * Loads the pull request's details when they are missing or outdated, because polls only update its summary.
 */
function useDetailsOnDemand(news: string | null | undefined, isMissing: boolean, actions: PrActions): void {
  const asked = useRef<string>(undefined)
  const refresh = useRef(actions.handleRefreshPr)
  useEffect(() => {
    refresh.current = actions.handleRefreshPr
  })
  useEffect(() => {
    if (!news || !isMissing || asked.current === news) return
    asked.current = news
    void refresh.current()
  }, [news, isMissing])
}

const closeChoice = (actions: PrActions): Choice => ({
  id: 'close',
  label: t('Close pull request'),
  icon: GitPullRequestClosed,
  run: () => actions.handleClosePr(),
})

type DraftProps = { actions: PrActions; isBusy: boolean; canMarkReady: boolean }

function DraftActions({ actions, isBusy, canMarkReady }: DraftProps) {
  return (
    <SplitButton
      variant="secondary"
      main={{ label: t('Ready for review'), icon: CircleCheck, run: () => actions.handleMarkPrReady() }}
      isMainDisabled={!canMarkReady}
      others={[closeChoice(actions)]}
      menuLabel={t('More actions')}
      isDisabled={isBusy}
      busyText={actions.pendingAction === 'ready' && t('Ready for review')}
    />
  )
}

type OpenProps = {
  actions: PrActions
  isBusy: boolean
  merge: ReturnType<typeof usePrMergeState>
  onMerge: (method: PrMergeMethod, asAdmin: boolean) => Promise<void>
}

function OpenActions({ actions, isBusy, merge, onMerge }: OpenProps) {
  const { bypass, asAdmin, setBypass } = useMergeBypass(merge)
  const { isBlocked, isSoftBlock, isPendingChecksBlock, isAwaitingReview, canBypass, blockReason } = merge
  const { capabilities, mergeMethods, preferredMethod } = merge
  const { updateBranch = true, rebaseBranch = true } = capabilities ?? {}
  const isHeld = isBlocked && !bypass
  const mergeChoices = (['merge', 'squash', 'rebase'] as const).map((method): Choice => ({
    id: method,
    label: mergeMethodLabel(method),
    icon: GitMerge,
    isDisabled: isHeld || !mergeMethods.includes(method),
    run: () => onMerge(method, asAdmin),
  }))
  const update = (rebase: boolean) => () => actions.handleUpdatePrBranch(rebase)
  return (
    <>
      {isBlocked && (
        <div className={`flex items-center gap-2 text-xs ${isSoftBlock ? 'text-warning' : 'text-danger'}`}>
          <div role="alert" className="min-w-0 flex-1">
            {isPendingChecksBlock
              ? t('It can be merged once the checks have passed.')
              : isAwaitingReview
                ? t('It can be merged once it has been reviewed.')
                : isSoftBlock
                  ? blockReason
                  : t('Merging is blocked.')}
            {!isSoftBlock && blockReason && <p className="text-muted">{blockReason}</p>}
          </div>
          {canBypass && (
            <IconButton
              size="sm"
              label={merge.bypassLabel}
              isActive={bypass}
              isDisabled={isBusy}
              onPress={() => setBypass(!bypass)}
            >
              <ShieldOff />
            </IconButton>
          )}
        </div>
      )}
      {merge.isBehind && (updateBranch || rebaseBranch) && (
        <SplitButton
          variant="secondary"
          main={{ label: t('Update branch'), icon: RefreshCw, run: update(!updateBranch) }}
          others={[
            {
              id: 'merge',
              label: t('Update with a merge'),
              icon: GitMerge,
              isDisabled: !updateBranch,
              run: update(false),
            },
            {
              id: 'rebase',
              label: t('Update with a rebase'),
              icon: GitBranch,
              isDisabled: !rebaseBranch,
              run: update(true),
            },
          ]}
          menuLabel={t('Ways to update')}
          isDisabled={isBusy}
          busyText={actions.pendingAction === 'update' && t('Update branch')}
        />
      )}
      <SplitButton
        main={{
          label: mergeMethodLabel(preferredMethod),
          icon: GitMerge,
          run: () => onMerge(preferredMethod, asAdmin),
        }}
        isMainDisabled={isHeld || mergeMethods.length === 0}
        others={[...mergeChoices, closeChoice(actions)]}
        menuLabel={t('Ways to merge')}
        isDisabled={isBusy}
        busyText={actions.pendingAction === 'merge' && t('Merging…')}
      />
    </>
  )
}
