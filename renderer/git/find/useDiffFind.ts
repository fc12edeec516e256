/*
 * Connects the diff finder to the find store. One effect lists the matches, writes their count to
 * the store and highlights the current one, then repeats this when the rendered diffs change or
 * the user steps. Diffs that are too large to show are searched asynchronously, and their matches
 * join the list when that search ends. `place` outlives the runs of the effect, so the current
 * match is found again by its id after a recount.
 */
import { useEffect, useMemo, useRef, useState } from 'react'
import type { DiffLayout } from '../diff/DiffLinesView.tsx'
import { type GitDiffEntry, isEntryTooLarge } from '../overlay/diffEntries.ts'
import { createDiffFinder, type DiffFindMatch } from './createDiffFinder.ts'
import { type LargeDiffMatch, searchLargeDiff } from './searchLargeDiff.ts'
import { useGitFindStore } from './useGitFindStore.ts'

export type DiffFindScope = { container: HTMLElement; entries: readonly GitDiffEntry[]; layout: DiffLayout }

/**
 * Updates the match count and the highlights when the query changes, and when sections mount or unmount on
 * scroll.
 */
export function useDiffFind({ container, entries, layout }: DiffFindScope) {
  const query = useGitFindStore((state) => state.query)
  const caseSensitive = useGitFindStore((state) => state.caseSensitive)
  const large = useLargeDiffSearch(entries, query, caseSensitive)
  const largeMatches = large.result?.matches
  const [current, setCurrent] = useState<DiffFindMatch>()
  /**
   * The current match. Kept when the files change, so that the user doesn't lose it while an agent is
   * working.
   */
  const place = useRef({ search: '', id: undefined as string | undefined, follows: true })

  useEffect(() => {
    const finder = createDiffFinder(container, { query, caseSensitive, entries, layout, largeMatches })
    const search = JSON.stringify([query, caseSensitive, layout])
    // A new query, case setting or layout starts afresh and scrolls to its match. Changed files
    // don't alter this key, so the id and `follows` are kept.
    if (place.current.search !== search) place.current = { search, id: undefined, follows: true }
    let matches: DiffFindMatch[] = []
    let isCounting = false
    let frame: number | undefined

    function showCurrent(): void {
      const match = matches[useGitFindStore.getState().currentIndex]
      place.current.id = match?.id
      setCurrent(match)
      finder.show(match, place.current.follows)
    }

    function recompute(): void {
      frame = undefined
      matches = finder.listMatches()
      const kept = matches.findIndex(({ id }) => id === place.current.id)
      // The store notifies its subscribers synchronously. Without this flag, the two writes below
      // would pass for steps of the user and make the view scroll.
      isCounting = true
      useGitFindStore.getState().setMatchCount(matches.length)
      if (kept >= 0) useGitFindStore.setState({ currentIndex: kept })
      isCounting = false
      showCurrent()
    }

    recompute()
    const stopStepping = useGitFindStore.subscribe((state, before) => {
      // Once the query has changed, `matches` still belongs to the old one until the effect runs
      // again, so steps are ignored until then.
      if (isCounting || state.query !== query || state.currentIndex === before.currentIndex) return
      place.current.follows = true
      showCurrent()
    })
    // Many mutations in one frame lead to a single recount, because `frame` stays set until
    // `recompute` clears it.
    const observer = new MutationObserver(() => void (frame ??= requestAnimationFrame(recompute)))
    observer.observe(container, { childList: true, subtree: true, characterData: true })
    const ended = new AbortController()
    // After the user scrolls, clicks or types in the diffs, recounts still update the highlights
    // but no longer pull the view back to the match. The next step turns following on again.
    for (const type of ['wheel', 'pointerdown', 'keydown']) {
      container.addEventListener(type, () => (place.current.follows = false), {
        passive: true,
        signal: ended.signal,
      })
    }
    return () => {
      stopStepping()
      observer.disconnect()
      ended.abort()
      if (frame !== undefined) cancelAnimationFrame(frame)
    }
  }, [container, entries, layout, query, caseSensitive, largeMatches])

  return { current, isSearchingLargeDiffs: large.isSearching, isCapped: large.result?.capped === true }
}

type LargeResult = { request: object; matches: Map<string, LargeDiffMatch[]>; capped: boolean }

function useLargeDiffSearch(entries: readonly GitDiffEntry[], query: string, caseSensitive: boolean) {
  // The identity of this object stands for one search. `found` counts only while it holds the same
  // object, so results for an earlier query or older files are never returned.
  const request = useMemo(() => {
    const files = query ? entries.filter((entry) => entry.rawDiff && isEntryTooLarge(entry)) : []
    return files.length > 0 ? { files, query, caseSensitive } : undefined
  }, [entries, query, caseSensitive])
  const [found, setFound] = useState<LargeResult>()

  useEffect(() => {
    if (!request) return undefined
    const overtaken = new AbortController()
    const searchAll = async () => {
      const result: LargeResult = { request, matches: new Map(), capped: false }
      for (const { key, rawDiff = '' } of request.files) {
        const { matches, capped } = await searchLargeDiff(rawDiff, request, overtaken.signal)
        result.matches.set(key, matches)
        result.capped ||= capped
      }
      return result
    }
    // A failed search ends as an empty result, because otherwise `isSearching` would stay true. An
    // aborted one is dropped.
    void searchAll()
      .catch((): LargeResult => ({ request, matches: new Map(), capped: false }))
      .then((result) => overtaken.signal.aborted || setFound(result))
    return () => overtaken.abort()
  }, [request])

  const result = found?.request === request ? found : undefined
  return { result, isSearching: request !== undefined && !result }
}
