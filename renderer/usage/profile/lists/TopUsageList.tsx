/*
 * Lists what ran, with an icon for its kind and its number of runs, in the order in which the
 * caller passes the items. Placeholder rows or a text appear only if there are no items, so known
 * entries stay visible during a reload.
 */
import Blocks from 'lucide-react/icons/blocks'
import Bot from 'lucide-react/icons/bot'
import Sparkles from 'lucide-react/icons/sparkles'
import Wrench from 'lucide-react/icons/wrench'
import type { ToolRunEntry } from '../../../contracts/records/usage/profile.ts'
import { t } from '../../../frame/text/t.ts'
import { ContentSurface } from '../../../shell/frame/ContentSurface.tsx'
import { Skeleton } from '../Skeleton.tsx'
import { EMPTY_LIST, LIST_ROW, ProfileSection } from './ProfileSection.tsx'

const ICONS = { skill: Sparkles, subagent: Bot, mcp: Blocks, tool: Wrench }

/**
 * `loadingRows` has an effect only while `loading` is set and `items` is empty, and `emptyText`
 * only once loading is over.
 */
type Props = {
  items: readonly ToolRunEntry[]
  title?: string
  emptyText?: string
  loading?: boolean
  loadingRows?: number
}

export function TopUsageList({ items, title, emptyText, loading = false, loadingRows = 4 }: Props) {
  return (
    <ProfileSection title={title ?? t('Top tools')}>
      <ContentSurface variant="group">
        {items.map(({ kind, name, displayName, runCount }) => {
          // A kind that the table lacks gets a default icon, because React can't render an
          // undefined component.
          const Icon = ICONS[kind] ?? Sparkles
          // The key contains the kind, so that a skill and a tool of the same name remain separate
          // rows.
          return (
            <div key={`${kind}:${name}`} className={LIST_ROW}>
              <Icon aria-hidden className="size-4 shrink-0 text-muted" />
              <span className="min-w-0 flex-1 truncate" title={displayName}>
                {displayName}
              </span>
              <span className="shrink-0 text-muted tabular-nums">
                {t('{count, plural, one {# run} other {# runs}}', { count: runCount })}
              </span>
            </div>
          )
        })}
        {items.length === 0 &&
          (loading ? (
            Array.from({ length: loadingRows }, (_, row) => (
              <div key={row} className={LIST_ROW}>
                <Skeleton className="size-4" />
                <Skeleton className="h-3 w-28" />
                <Skeleton className="ml-auto h-3 w-10" />
              </div>
            ))
          ) : (
            <p className={EMPTY_LIST}>{emptyText ?? t('Nothing ran yet')}</p>
          ))}
      </ContentSurface>
    </ProfileSection>
  )
}
