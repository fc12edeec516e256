/*
 * Draws the bar below the results: key hints on wide layouts, and the state of the message search.
 * That state appears only if the scope covers messages and the query is long enough.
 * `MessageStatus` turns the flags of the search into one line of text, with buttons to retry or to
 * load more.
 */
import { Button } from '../../frame/controls/Button.tsx'
import { KeyHint } from '../../frame/controls/KeyHint.tsx'
import { msg, t } from '../../frame/text/t.ts'
import { useCompactLayout } from '../../runtime/values/viewport.ts'
import { CATEGORY_RESULT_LIMIT, scopeCovers } from './paletteResults.ts'
import { MIN_MESSAGE_QUERY_LENGTH } from './useConversationSearchResults.ts'
import type { PaletteSearch } from './usePaletteSearch.ts'

export function PaletteFooter({ search }: { search: PaletteSearch }) {
  const isCompact = useCompactLayout()
  const searchesMessages =
    scopeCovers(search.scope, 'messages') && search.query.text.length >= MIN_MESSAGE_QUERY_LENGTH
  // Without hints and message state the bar would be empty, so a compact layout leaves its height
  // to the results.
  if (isCompact && !searchesMessages) return null
  return (
    <div className="flex min-h-toolbar shrink-0 items-center gap-4 border-t border-border px-4 text-xs text-muted">
      {!isCompact && (
        <>
          <Hint keys="↑ ↓" label={t(msg('Move', 'through a list, by keys'))} />
          <Hint keys="↵" label={t('Open')} />
        </>
      )}
      <div role="status" className="flex min-w-0 flex-1 items-center justify-end gap-2">
        {searchesMessages && <MessageStatus search={search} />}
      </div>
      {!isCompact && <Hint keys="Ctrl ⇥" label={t('Filter')} />}
    </div>
  )
}

function Hint({ keys, label }: { keys: string; label: string }) {
  return (
    <span className="flex shrink-0 items-center gap-1.5">
      <KeyHint>{keys}</KeyHint>
      {label}
    </span>
  )
}

function MessageStatus({ search: { scope, messages } }: { search: PaletteSearch }) {
  // Several flags can be set together. The text shows the first that applies: loading, then
  // indexing, then failure. The Retry button depends on `failed` alone, and offline names are
  // added to whichever text is shown.
  const { loading, indexing, failed, offline, hasMore, entries } = messages
  // More can be loaded only in the messages scope, and no longer once the entries reach the limit,
  // even if `hasMore` is still set.
  const offersMore = scope === 'messages' && hasMore && !indexing && entries.length < CATEGORY_RESULT_LIMIT
  return (
    <>
      <span className="truncate">
        {loading
          ? t('Searching messages…')
          : indexing
            ? t('The host is still indexing messages…')
            : t(failed ? "Messages couldn't be searched." : 'Messages searched')}
        {offline && ` · ${t('Offline: {names}', { names: offline })}`}
      </span>
      {failed && (
        <Button size="sm" variant="ghost" onPress={messages.retry}>
          {t('Retry')}
        </Button>
      )}
      {offersMore && (
        <Button size="sm" variant="ghost" isPending={loading} onPress={messages.loadMore}>
          {t('Show more')}
        </Button>
      )}
    </>
  )
}
