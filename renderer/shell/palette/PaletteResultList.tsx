/*
 * Shows the sections of results as one list box, followed by notices about the state of the
 * search. The parent owns the active row and passes its key; hovering and clicking go back to it
 * through callbacks. Rows are numbered across all sections, and that number links each row to the
 * input and to the scrolling here. The notices don't exclude each other: if files have failed
 * while messages are still loading, both lines appear.
 */
import { LoaderCircle, SearchX } from 'lucide-react'
import { useEffect, useRef } from 'react'
import { Button } from '../../frame/controls/Button.tsx'
import { EmptyState } from '../../frame/controls/EmptyState.tsx'
import { t } from '../../frame/text/t.ts'
import { PaletteRow } from './PaletteRow.tsx'
import {
  CATEGORY_RESULT_LIMIT,
  type PaletteResult,
  type PaletteSection,
  SCOPE_LABELS,
} from './paletteResults.ts'
import { MIN_MESSAGE_QUERY_LENGTH } from './useConversationSearchResults.ts'
import type { PaletteSearch } from './usePaletteSearch.ts'

/**
 * The input names the list by this id in `aria-controls`.
 */
export const RESULTS_ID = 'everything-search-results'

const NOTICE = 'flex min-h-row shrink-0 items-center gap-2 px-4 text-xs text-muted'

type Props = {
  search: PaletteSearch
  activeKey: string | undefined
  onHover: (key: string) => void
  onActivate: (result: PaletteResult) => void
}

export function PaletteResultList({ search, activeKey, onHover, onActivate }: Props) {
  const { sections, query, files, messages } = search
  const list = useRef<HTMLDivElement>(null)
  // Must give the same order as the flattened rows in `CommandPaletteBody`, because the input
  // refers to the active row by its index. After a section with 3 rows, the next one starts at
  // index 3.
  const rows = sections.flatMap(({ results }) => results)
  const activeIndex = rows.findIndex(({ key }) => key === activeKey)
  // Depends on the key too, because late results can put another active row at the same index.
  // Without an active row the index is -1, which matches no element. With `nearest`, a row that is
  // already in view doesn't move.
  useEffect(() => {
    list.current?.querySelector(`[data-search-index="${activeIndex}"]`)?.scrollIntoView({ block: 'nearest' })
  }, [activeIndex, activeKey])

  // Rows that have been found stay visible during loading. This only adds a notice, marks the list
  // as busy and holds back 'Nothing found', which would be premature.
  const isLoading = files.loading || messages.loading || messages.indexing
  // Tells whether there may be more results than `total` counts, which puts a '+' behind the
  // number. For files, a total that reaches the limit is taken as the sign. Categories other than
  // files and messages never go on.
  const goesOn = ({ category, total }: PaletteSection) =>
    category === 'files' ? total >= CATEGORY_RESULT_LIMIT : category === 'messages' && messages.hasMore
  // A total of exactly the limit is cut only if the section goes on. Commands that just fill the
  // limit therefore show no notice, while files with the same total do.
  const isCut = (section: PaletteSection) =>
    section.total > CATEGORY_RESULT_LIMIT || (section.total === CATEGORY_RESULT_LIMIT && goesOn(section))

  return (
    // In landscape, a phone has hardly a line left above its keyboard. So there the whole palette scrolls,
    // and not only this list.
    <div className="flex min-h-0 flex-1 flex-col py-2 [@media(max-height:30rem)]:min-h-36">
      <div
        ref={list}
        id={RESULTS_ID}
        role="listbox"
        tabIndex={-1}
        aria-label={t('Results')}
        aria-busy={isLoading}
        className="min-h-0 scroll-pt-7 space-y-1 overflow-y-auto overscroll-contain px-2"
      >
        {sections.map((section) => (
          <div key={section.category} role="group" aria-labelledby={`search-heading-${section.category}`}>
            <div
              id={`search-heading-${section.category}`}
              className="flex h-7 items-center gap-1.5 px-2 text-xs text-muted"
            >
              <span className="font-medium">{t(SCOPE_LABELS[section.category])}</span>
              <span className="tabular-nums">
                {section.total}
                {goesOn(section) && '+'}
              </span>
            </div>
            {section.results.map((result) => (
              <PaletteRow
                key={result.key}
                result={result}
                index={rows.indexOf(result)}
                query={query}
                isActive={result.key === activeKey}
                onHover={onHover}
                onActivate={onActivate}
              />
            ))}
          </div>
        ))}
      </div>
      {rows.length === 0 && !isLoading && !files.failed && !messages.failed && (
        <NothingFound search={search} />
      )}
      {isLoading && (
        <p className={NOTICE}>
          <LoaderCircle aria-hidden className="size-3.5 motion-safe:animate-spin" />
          {files.loading
            ? t('Searching…')
            : t(messages.indexing ? 'The host is still indexing messages…' : 'Searching messages…')}
        </p>
      )}
      {files.failed && (
        <p className={NOTICE}>
          {t("Files couldn't be searched.")}
          <Button size="sm" variant="ghost" onPress={files.retry}>
            {t('Retry')}
          </Button>
        </p>
      )}
      {search.scope !== 'all' && sections.some(isCut) && (
        <p className={NOTICE}>
          {t('The first {CATEGORY_RESULT_LIMIT} are shown. Type more to narrow them down.', {
            CATEGORY_RESULT_LIMIT,
          })}
        </p>
      )}
    </div>
  )
}

function NothingFound({ search }: { search: PaletteSearch }) {
  // A prompt for missing input replaces the title and leaves no hint. An empty query in the `all`
  // scope has neither, so it shows just 'Nothing found'.
  const missing = describeMissingInput(search)
  const hint = !missing && search.query.text ? t('Try fewer or different words.') : undefined
  return <EmptyState icon={SearchX} title={missing ?? t('Nothing found')} description={hint} />
}

/**
 * The project is checked before the text, because typing a file name doesn't help while no project
 * is open.
 */
function describeMissingInput({ scope, query, fileScope }: PaletteSearch): string | undefined {
  if (scope === 'files' && !fileScope.project) return t('Open a project to search its files')
  if (scope === 'files' && !query.text) return t('Type part of a file name.')
  if (scope === 'messages' && query.text.length < MIN_MESSAGE_QUERY_LENGTH)
    return t('Type at least two characters.')
  return undefined
}
