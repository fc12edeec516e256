import { Sparkles } from 'lucide-react'
import { useId } from 'react'
import type { GitFileChange, GitStatusEntry } from '../../contracts/records/git/gitStatus.ts'
import { askToConfirm } from '../../frame/controls/askToConfirm.ts'
import { Button } from '../../frame/controls/Button.tsx'
import { translateKnownMessage } from '../../frame/text/knownMessages.ts'
import { msg, t } from '../../frame/text/t.ts'
import { abortMerge } from '../actions/merges.ts'
import { getTargetStatus, type Review } from '../reviewTarget.ts'
import { useGitReviewPanelState } from '../useGitReviewActionStore.ts'
import { useConflictResolverLaunch } from './useConflictResolverLaunch.ts'

type Props = {
  review: Review
  conflicts: readonly GitFileChange[]
  outside: GitStatusEntry['conflictsOutside']
  command: GitStatusEntry['unfinishedCommand']
}

const ABORT_LABELS = {
  merge: msg('Abort merge'),
  rebase: msg('Abort rebase'),
  am: msg('Abort applying patches'),
  'cherry-pick': msg('Abort cherry-pick'),
  revert: msg('Abort revert'),
}

/**
 * Buttons to resolve conflicts with an agent, or to abort the git command that caused them. Aborting is still
 * possible once all conflicts are resolved.
 */
export function MergeConflictActions({ review, conflicts, outside, command }: Props) {
  const { agent, handleResolveWithAgent } = useConflictResolverLaunch(review, conflicts)
  const rightsId = useId()
  const { isAbortingMerge, actionPhase } = useGitReviewPanelState(review.storeKey)

  const hasConflicts = conflicts.length > 0
  // If no git command is unfinished, the conflicts come from reapplying a stash. "Undo" then puts the changes
  // back into the stash.
  const label = command ? t(ABORT_LABELS[command]) : t('Undo')
  async function giveUp(): Promise<void> {
    const body = t('Your conflict resolutions so far will be lost.')
    const seen = getTargetStatus(review)
    if (await askToConfirm({ title: label, body, confirmLabel: label })) await abortMerge(review, seen)
  }

  return (
    <div className="@container">
      {outside && <p className="pb-2 text-sm wrap-anywhere">{translateKnownMessage(outside)}</p>}
      <div className={`grid gap-2 ${hasConflicts ? '@2xs:grid-cols-2' : ''}`}>
        {hasConflicts && (
          <Button
            fullWidth
            isDisabled={!agent || isAbortingMerge}
            aria-describedby={rightsId}
            onPress={handleResolveWithAgent}
          >
            <Sparkles />
            {agent ? t('Resolve with {agent}', { agent: agent.label }) : t('Resolve with agent')}
          </Button>
        )}
        <Button
          fullWidth
          variant="danger-soft"
          isPending={isAbortingMerge}
          isDisabled={actionPhase !== null && !isAbortingMerge}
          onPress={() => void giveUp()}
        >
          {label}
        </Button>
      </div>
      {hasConflicts && (
        <p id={rightsId} className="pt-2 text-xs text-muted">
          {agent
            ? t('{agent} edits these files, and asks before anything else.', { agent: agent.label })
            : t('Set up an agent to resolve them.')}
        </p>
      )}
    </div>
  )
}
