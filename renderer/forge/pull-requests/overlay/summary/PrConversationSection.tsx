/*
 * Shows the conversation of a pull request as one list of reviews, review threads and comments,
 * with a filter and a switch for the order. The details are first turned into entries, which are
 * then filtered and, if wanted, reversed. The `kind` of an entry selects its row component.
 * Threads and comments get their saving function from one shared editor hook.
 */
import { ArrowDownNarrowWide, ArrowUpNarrowWide, ChevronDown } from 'lucide-react'
import { useMemo, useState } from 'react'
import { Button } from '../../../../frame/controls/Button.tsx'
import { type Message, msg, t } from '../../../../frame/text/t.ts'
import { prSourceKey } from '../../../../state/git/pullRequests/pullRequestApi.ts'
import { choiceSection } from '../../list/listMenus.tsx'
import { ResponsiveActionMenu } from '../../parts/ResponsiveActionMenu.tsx'
import { usePrScope } from '../../scope/usePrOverlayScope.ts'
import { usePrDetails } from '../../scope/usePrSummary.ts'
import {
  buildConversationEntries,
  type ConversationFilter,
  matchesConversationFilter,
} from './conversation.ts'
import { PrCommentRow, PrReviewRow, PrReviewThreadCard } from './conversationRows.tsx'
import { usePrCommentEditor } from './usePrCommentEditor.ts'

/**
 * Used for both the menu's choices and the text of its trigger. The record type demands a label
 * for each filter, so a new filter doesn't compile until it has one here.
 */
const FILTERS: Readonly<Record<ConversationFilter, Message>> = {
  all: msg('All', 'entries of a conversation'),
  comments: msg('Comments'),
  reviews: msg('Reviews'),
}

/** The comments and reviews of the pull request, sorted by time. */
export function PrConversationSection() {
  const { cacheKey, loading, readOnly } = usePrScope()
  const details = usePrDetails(cacheKey)
  const editorOf = usePrCommentEditor()
  const [filter, setFilter] = useState<ConversationFilter>('all')
  const [isNewestFirst, setNewestFirst] = useState(false)

  // Depends on the details alone, so a change of filter or order doesn't build the entries again.
  const entries = useMemo(() => buildConversationEntries(details), [details])
  const matching = entries.filter((entry) => matchesConversationFilter(entry, filter))
  // Relies on the entries arriving with the oldest first, because nothing is sorted here.
  const shown = isNewestFirst ? matching.toReversed() : matching
  // Applies to threads and comments. Review rows don't receive it.
  const disabled = loading || readOnly
  // Part of the keys below, so that threads and comments are mounted anew when the source changes.
  // Otherwise React could carry a row's local state over to an entry of another source with the
  // same id.
  const source = prSourceKey(details?.source) ?? ''
  return (
    <section className="flex flex-col gap-4">
      <header className="flex min-h-7 flex-wrap items-center justify-end gap-x-1">
        <h2 className="flex-1 text-sm font-semibold">{t('Conversation')}</h2>
        <ResponsiveActionMenu
          label={t('Show')}
          sections={[{ ...choiceSection('filter', t('Show'), FILTERS, filter, setFilter) }]}
          trigger={
            <Button size="sm" variant="ghost">
              {t(FILTERS[filter])}
              <ChevronDown />
            </Button>
          }
        />
        <OrderToggle isNewestFirst={isNewestFirst} onChange={setNewestFirst} />
      </header>
      {shown.map(({ kind, data }) => {
        if (kind === 'review') return <PrReviewRow key={`r-${data.id}`} review={data} />
        if (kind === 'thread') {
          // The prefixes `r-`, `t-` and `c-` keep entries of different kinds apart if their ids
          // are equal, because all rows are siblings.
          const key = `${source}:t-${data.id}`
          return <PrReviewThreadCard key={key} thread={data} disabled={disabled} editorOf={editorOf} />
        }
        const key = `${source}:c-${data.id}`
        return <PrCommentRow key={key} comment={data} disabled={disabled} onSave={editorOf(data)} />
      })}
      {shown.length === 0 && (
        <p className="py-4 text-center text-sm text-muted">
          {filter === 'all' ? t('There are no comments yet.') : t('Nothing matches the filter.')}
        </p>
      )}
    </section>
  )
}

type OrderProps = { isNewestFirst: boolean; onChange: (isNewestFirst: boolean) => void }

/**
 * The icon and the text show the current order, not the one that a press leads to. The parent
 * holds the state, and a press only reports the opposite value.
 */
export function OrderToggle({ isNewestFirst, onChange }: OrderProps) {
  const Icon = isNewestFirst ? ArrowUpNarrowWide : ArrowDownNarrowWide
  return (
    <Button size="sm" variant="ghost" onPress={() => onChange(!isNewestFirst)}>
      <Icon />
      {isNewestFirst ? t('Newest first') : t('Oldest first')}
    </Button>
  )
}
