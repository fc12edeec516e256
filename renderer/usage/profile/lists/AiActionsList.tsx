/*
 * Shows one row per type of action with its icon, count and, if known, the provider and model used
 * most. Existing rows stay visible during loading, and placeholders appear only while the list is
 * still empty.
 */
import GitCommitHorizontal from 'lucide-react/icons/git-commit-horizontal'
import GitMerge from 'lucide-react/icons/git-merge'
import GitPullRequest from 'lucide-react/icons/git-pull-request'
import type { AiActionEntry } from '../../../contracts/records/usage/profile.ts'
import { t } from '../../../frame/text/t.ts'
import { useActiveLocale } from '../../../frame/text/useActiveLocale.ts'
import { ContentSurface } from '../../../shell/frame/ContentSurface.tsx'
import { Skeleton } from '../Skeleton.tsx'
import { EMPTY_LIST, LIST_ROW, ProfileSection } from './ProfileSection.tsx'

/**
 * Keyed by the action's type, so a new type in the contract needs an icon here before its row can
 * be drawn.
 */
const ICONS = { commit: GitCommitHorizontal, pr: GitPullRequest, conflict: GitMerge }

/** Lists the git actions that agents did for the user. */
export function AiActionsList({
  actions,
  loading = false,
}: {
  actions: readonly AiActionEntry[]
  loading?: boolean
}) {
  // The type is also the React key, so each type may occur only once in the list. The three
  // placeholder rows use the same row style as real ones, which keeps their height equal.
  return (
    <ProfileSection title={t('AI actions')}>
      <ContentSurface variant="group">
        {actions.map((action) => (
          <AiActionRow key={action.type} action={action} />
        ))}
        {actions.length === 0 &&
          (loading ? (
            Array.from({ length: 3 }, (_, row) => (
              <div key={row} className={LIST_ROW}>
                <Skeleton className="h-3 w-32" />
              </div>
            ))
          ) : (
            <p className={EMPTY_LIST}>{t('No AI actions yet')}</p>
          ))}
      </ContentSurface>
    </ProfileSection>
  )
}

/**
 * The model is shown only behind a provider, never alone. The label shrinks and is cut off first
 * when space is short, while the icon and count keep their size.
 */
function AiActionRow({ action: { type, label, count, topProvider, topModel } }: { action: AiActionEntry }) {
  const locale = useActiveLocale()
  const Icon = ICONS[type]
  return (
    <div className={LIST_ROW}>
      <Icon aria-hidden className="size-4 shrink-0 text-muted" />
      <span className="min-w-0 flex-1 truncate">{label}</span>
      {topProvider && (
        <span className="min-w-0 truncate text-xs text-muted">
          {topModel ? `${topProvider} - ${topModel}` : topProvider}
        </span>
      )}
      <span className="shrink-0 tabular-nums">{count.toLocaleString(locale)}</span>
    </div>
  )
}
