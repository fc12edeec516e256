import { create } from 'zustand'
import { connectionGeneration } from '../../runtime/connections/connectionGeneration.ts'
import { getManagedLoopbackHost } from '../../runtime/managed/loopbackHost.ts'

/** The connection that returned a search result. */
export type ConversationSearchSource =
  | { kind: 'managed'; activationSeq: number }
  | { kind: 'remote'; connectionKey: string; generation: number }

export type SearchMatchTarget = {
  threadId: string
  itemId: string
  source: ConversationSearchSource
  query?: string
}

/** The search result that the user has opened, until the pane of its thread has shown it. */
export const useSearchMatchTargetStore = create<{ target: SearchMatchTarget | null }>()(() => ({
  target: null,
}))

export function isSearchMatchTargetCurrent(target: SearchMatchTarget): boolean {
  const { source } = target
  if (useSearchMatchTargetStore.getState().target !== target) return false
  return source.kind === 'managed'
    ? getManagedLoopbackHost()?.seq === source.activationSeq
    : connectionGeneration(source.connectionKey) === source.generation
}

/** Forgets which search result to show, unless the user has already opened another one. */
export function clearSearchMatchTarget(target: SearchMatchTarget): void {
  if (useSearchMatchTargetStore.getState().target === target)
    useSearchMatchTargetStore.setState({ target: null })
}
