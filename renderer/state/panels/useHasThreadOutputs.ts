import { useEffect } from 'react'
import { create } from 'zustand'
import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import { whenPageIsServed } from '../../shell/deferred/pageServer.ts'
import { useAppStore } from '../app/store.ts'
import type { hasThreadOutputs } from './hasThreadOutputs.ts'

const useSearch = create<{ hasThreadOutputs?: typeof hasThreadOutputs }>()(() => ({}))

// Brings the markdown parser along, which no window needs before its first paint.
const loadSearch = () => import('./hasThreadOutputs.ts')

/** Give a thread only where its outputs decide something. */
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
