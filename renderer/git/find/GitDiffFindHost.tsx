/*
 * Draws the find bar over the diffs while the find store says that it is open. The outer component
 * reads nothing but `isOpen`; the inner one runs the search through `useDiffFind` and hands the
 * query, count and cursor of the store to `FindBar`. Closing the bar unmounts the inner component,
 * which ends its observers and any running search of large diffs. A match in a diff that is too
 * large to show has no rendered line to highlight, so its snippet appears below the bar.
 */
import { useRef } from 'react'
import { t } from '../../frame/text/t.ts'
import { FindBar } from '../../shell/find/FindBar.tsx'
import { useFindBarChrome } from '../../shell/find/useFindBarChrome.ts'
import { type DiffFindScope, useDiffFind } from './useDiffFind.ts'
import { useGitFindStore } from './useGitFindStore.ts'

const FLOATING = 'max-w-full rounded-panel border border-border bg-overlay px-3 py-2 text-xs shadow-overlay'

export function GitDiffFindHost(scope: DiffFindScope) {
  // The hooks of the search stay in a child, because a hook can't be called conditionally here.
  return useGitFindStore((state) => state.isOpen) && <GitDiffFind {...scope} />
}

function GitDiffFind(scope: DiffFindScope) {
  const find = useGitFindStore()
  const { current, isSearchingLargeDiffs, isCapped } = useDiffFind(scope)
  const input = useRef<HTMLInputElement>(null)
  useFindBarChrome(input, find.openToken, find.close)
  const preview = current?.preview
  // The fallbacks are never displayed, since the labels that use this object need a preview.
  const where = { file: current?.entry.file.path ?? '', line: preview?.line ?? 0 }

  return (
    <div className="absolute end-4 top-2 z-10 flex max-w-[min(32rem,90%)] flex-col items-end gap-2">
      <FindBar
        ref={input}
        className="max-w-full"
        placeholder={t('Find in diffs')}
        query={find.query}
        caseSensitive={find.caseSensitive}
        matchCount={find.matchCount}
        matchCountCapped={isCapped}
        currentIndex={find.currentIndex}
        onQueryChange={find.setQuery}
        onToggleCaseSensitive={find.toggleCaseSensitive}
        onNext={find.next}
        onPrev={find.prev}
        onClose={find.close}
      />
      {isSearchingLargeDiffs && (
        <p role="status" className={`appears-late text-muted ${FLOATING}`}>
          {t('Searching the large diffs…')}
        </p>
      )}
      {preview && (
        <div className={`flex flex-col gap-1 wrap-anywhere ${FLOATING}`}>
          <p className="font-medium">
            {preview.side === 'old' ? t('{file}, old line {line}', where) : t('{file}, line {line}', where)}
          </p>
          <p className="font-mono text-muted">{preview.hunk}</p>
          <p className="font-mono whitespace-pre-wrap">{preview.text}</p>
        </div>
      )}
    </div>
  )
}
