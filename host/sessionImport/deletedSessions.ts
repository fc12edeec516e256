import type { Thread } from '../../renderer/contracts/records/threads/thread.ts'
import { readHostValue, writeHostValue } from '../store/hostValues.ts'
import type { Store } from '../store/openStore.ts'

const NAME = 'deleted-sessions'
/** How many ids of deleted sessions are kept. The oldest are removed first. */
const MAX_KEPT = 5000

/*
 * Agents still list a session after the user has deleted its thread, or after the thread has replaced it with
 * a new session. The ids of these sessions are stored here, so that the import doesn't offer them.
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
