import { useEffect } from 'react'
import { create } from 'zustand'
import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import { whenPageIsServed } from '../../shell/deferred/pageServer.ts'
import { useAppStore } from '../app/store.ts'
import type { hasThreadOutputs } from './hasThreadOutputs.ts'

const useSearch = create<{ hasThreadOutputs?: typeof hasThreadOutputs }>()(() => ({}))

// Loaded on demand, because it includes the Markdown parser, which no window needs for its first paint.
const loadSearch = () => import('./hasThreadOutputs.ts')

/**
 * Whether the thread has images, videos or files to show. Pass null if that doesn't matter, to avoid loading
 * the search.
 */
export function useHasThreadOutputs(threadId: string | null): boolean {
  const search = useSearch((state) => state.hasThreadOutputs)
  const isSearchMissing = threadId !== null && !search
  useEffect(() => {
    if (!isSearchMissing) return
    const loading = loadSearch().catch(() => whenPageIsServed().then(loadSearch))
    ignoreFailure(loading.then(({ hasThreadOutputs }) => useSearch.setState({ hasThreadOutputs })))
  }, [isSearchMissing])
  return useAppStore((state) => threadId !== null && search !== undefined && search(state, threadId))
}
