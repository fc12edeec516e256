/*
 * Warns that an open pull request is behind its base branch and offers to bring it up to date. The
 * hook combines the scope, the summary and the details into a few flags; the component below picks
 * a button for the layout. The summary tells whether the branch is behind, and the details supply
 * the name of the base branch, so both must be there before anything is shown.
 */
import { Button } from '../../../../frame/controls/Button.tsx'
import { t } from '../../../../frame/text/t.ts'
import { useCompactLayout } from '../../../../runtime/values/viewport.ts'
import { pullRequestDisplayState } from '../../../../state/git/pullRequests/badgeState.ts'
import { usePrScope } from '../../scope/usePrOverlayScope.ts'
import { usePrDetails, usePrSummary } from '../../scope/usePrSummary.ts'

function usePrUpdateBranchPrompt() {
  const { prKey, cacheKey, source, readOnly, loading, actions } = usePrScope()
  const summary = usePrSummary(prKey)
  const details = usePrDetails(cacheKey)
  // The details' source takes precedence over the scope's. If neither is known, updating is
  // assumed to be possible.
  const { updateBranch, rebaseBranch } = (details?.source ?? source)?.capabilities ?? { updateBranch: true }
  // Without a summary, the state is unknown and counts as not open, which keeps the prompt hidden.
  const isOpen = summary ? pullRequestDisplayState(summary) === 'open' : false
  // `pending` covers the update alone, while `disabled` also covers other work on the pull
  // request. `canUpdate` hides just the button: the sentence still appears if the forge offers
  // neither way to update.
  return {
    behind: isOpen && summary?.mergeStateStatus === 'BEHIND' && details !== undefined,
    baseBranch: details?.baseBranch ?? '',
    canUpdate: updateBranch === true || rebaseBranch === true,
    disabled: readOnly || loading || actions.prLoading,
    pending: actions.pendingAction === 'update',
    // If the forge can't merge the base branch into the pull request's branch, rebase the pull request's
    // branch instead.
    update: () => actions.handleUpdatePrBranch(source?.capabilities.updateBranch === false),
  }
}

/** Says that the branch is behind its base, and offers to update it. */
export function PrUpdateBranchPrompt() {
  // The plain button of the compact layout has no pending state, so it must be disabled for
  // `pending` too. The wide one shows it through `isPending`.
  const isCompact = useCompactLayout()
  const { behind, baseBranch, canUpdate, disabled, pending, update } = usePrUpdateBranchPrompt()
  if (!behind) return null
  return (
    <div role="status" className="flex flex-wrap items-center gap-x-3 gap-y-1 text-xs text-warning">
      <span>{t('This branch is behind {baseBranch}.', { baseBranch })}</span>
      {canUpdate && isCompact && (
        <button
          type="button"
          disabled={disabled || pending}
          className="min-h-9 underline disabled:opacity-45"
          onClick={() => void update()}
        >
          {t('Update branch')}
        </button>
      )}
      {canUpdate && !isCompact && (
        <Button
          size="sm"
          variant="secondary"
          isDisabled={disabled}
          isPending={pending}
          onPress={() => void update()}
        >
          {t('Update branch')}
        </Button>
      )}
    </div>
  )
}
