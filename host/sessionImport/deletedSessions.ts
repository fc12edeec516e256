import type { Thread } from '../../renderer/contracts/records/threads/thread.ts'
import { readHostValue, writeHostValue } from '../store/hostValues.ts'
import type { Store } from '../store/openStore.ts'

const NAME = 'deleted-sessions'
/** How many ids of sessions are kept. The oldest are removed first. */
const MAX_KEPT = 5000

/*
 * Agents still list the sessions of deleted threads, and those that a thread has replaced with a new one.
 * This list keeps them out of the import.
 */

export const readDeletedSessions = (store: Store): string[] => readHostValue(store, NAME) ?? []

/**
 * Returns the thread's session, unless it was imported. Imported sessions began outside of Quorvane, and can
 * be imported again.
 */
export function ownSessionId({ agentKind, config, sessionRef }: Thread): string | undefined {
  const id = sessionRef?.providerSessionId
  return config.importedFrom?.path === `${agentKind}/${id}` ? undefined : id
}

export function noteDeletedSessions(store: Store, threads: readonly Thread[]): void {
  const ids = threads.flatMap((thread) => ownSessionId(thread) ?? [])
  if (ids.length > 0) writeHostValue(store, NAME, [...readDeletedSessions(store), ...ids].slice(-MAX_KEPT))
}
