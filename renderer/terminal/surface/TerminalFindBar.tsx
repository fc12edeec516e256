/*
 * Searches a terminal's buffer through xterm's search addon and shows the outcome in the shared
 * find bar. Typing or toggling case sensitivity runs the effect, which searches anew; the addon's
 * result event then updates the count and position. Next and previous call the addon directly and
 * report through the same event.
 */
import type { SearchAddon } from '@xterm/addon-search'
import { useEffect, useRef, useState } from 'react'
import { t } from '../../frame/text/t.ts'
import { FindBar } from '../../shell/find/FindBar.tsx'
import { useFindBarChrome } from '../../shell/find/useFindBarChrome.ts'

/**
 * The addon reports results only for searches that pass decorations. Without them, the count would
 * stay at 0.
 */
const decorations = {
  matchBackground: '#facc1566',
  matchBorder: '#facc15',
  matchOverviewRuler: '#facc15',
  activeMatchBackground: '#f97316',
  activeMatchBorder: '#f97316',
  activeMatchColorOverviewRuler: '#f97316',
}

/** The search counts at most this many matches. */
const MOST_MATCHES = 1000

type Props = { search: SearchAddon; openToken: number; onClose: () => void }

export function TerminalFindBar({ search, openToken, onClose }: Props) {
  const input = useRef<HTMLInputElement>(null)
  const [query, setQuery] = useState('')
  const [caseSensitive, setCaseSensitive] = useState(false)
  const [result, setResult] = useState({ resultCount: 0, resultIndex: -1 })
  useFindBarChrome(input, openToken, onClose)

  useEffect(() => {
    // Subscribe before searching, because `findNext` can report its result before it returns.
    const subscription = search.onDidChangeResults(setResult)
    // With `incremental`, the selected match grows while it still fits: typing `c` after `ab`
    // stays at an `abc` there.
    if (query) search.findNext(query, { caseSensitive, decorations, incremental: true })
    return () => {
      subscription.dispose()
      search.clearDecorations()
    }
  }, [search, query, caseSensitive])

  return (
    <FindBar
      ref={input}
      className="absolute top-2 right-4 z-20 max-w-[calc(100%-2rem)]"
      placeholder={t('Find in the terminal')}
      query={query}
      onQueryChange={setQuery}
      caseSensitive={caseSensitive}
      onToggleCaseSensitive={() => setCaseSensitive(!caseSensitive)}
      matchCount={query ? result.resultCount : 0}
      matchCountCapped={result.resultCount >= MOST_MATCHES}
      currentIndex={result.resultIndex}
      onNext={() => search.findNext(query, { caseSensitive, decorations })}
      onPrev={() => search.findPrevious(query, { caseSensitive, decorations })}
      onClose={onClose}
    />
  )
}
