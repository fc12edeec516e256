/*
 * Renders one wrapping line of facts about a pull request from the `details` prop alone, without
 * state or requests of its own. The caller must have loaded the details first. Author and creation
 * time are left out if they are missing, while the branches and the counts are shown regardless.
 * The arrow points from the head branch to the base branch, so the order of the two chips carries
 * meaning.
 */
import { ArrowRight } from 'lucide-react'
import type { PrDetails } from '../../../../contracts/records/git/pullRequest.ts'
import { RelativeTime } from '../../../../frame/controls/RelativeTime.tsx'
import { msg, t } from '../../../../frame/text/t.ts'
import { ChangeCounts } from '../../parts/ChangeCounts.tsx'
import { PrAuthorAvatar } from '../../parts/PrAuthorAvatar.tsx'

/** The author, the branches and the size of the change. */
export function PrBranchLine({ details }: { details: PrDetails }) {
  const { author, createdAt, headBranch, baseBranch, additions, deletions, changedFiles } = details
  return (
    <p className="flex flex-wrap items-center gap-x-2 gap-y-1 text-xs text-muted">
      {author && (
        <span className="flex items-center gap-1.5">
          <PrAuthorAvatar author={author} />
          {author.login}
        </span>
      )}
      {createdAt && <RelativeTime iso={createdAt} />}
      <BranchChip name={headBranch} />
      <ArrowRight
        role="img"
        aria-label={t(msg('into', 'between two branches: what is merged into what'))}
        className="size-3.5"
      />
      <BranchChip name={baseBranch} />
      <span className="whitespace-nowrap">
        <ChangeCounts additions={additions} deletions={deletions} /> ·{' '}
        {t('{count, plural, one {# file} other {# files}}', { count: changedFiles })}
      </span>
    </p>
  )
}

/**
 * A long name is cut off at the chip's maximum width, so `title` keeps the full name reachable on
 * hover.
 */
const BranchChip = ({ name }: { name: string }) => (
  <span title={name} className="max-w-48 truncate rounded-sm bg-default px-1.5 font-mono leading-5">
    {name}
  </span>
)
