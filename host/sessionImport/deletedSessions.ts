import type { Thread } from '../../renderer/contracts/records/threads/thread.ts'
import { readHostValue, writeHostValue } from '../store/hostValues.ts'
import type { Store } from '../store/openStore.ts'

const NAME = 'deleted-sessions'
/** The oldest go first. */
const MAX_KEPT = 5000

/*
 * The agent keeps its own record of a thread that was deleted here, and of what a thread left behind when it began anew.
 * Without this, whoever looks for sessions to import would find it again.
 */

export const readDeletedSessions = (store: Store): string[] => readHostValue(store, NAME) ?? []

/** What was imported had begun elsewhere, and can be imported again. */
export function ownSessionId({ agentKind, config, sessionRef }: Thread): string | undefined {
  const id = sessionRef?.providerSessionId
  return config.importedFrom?.path === `${agentKind}/${id}` ? undefined : id
}

export function noteDeletedSessions(store: Store, threads: readonly Thread[]): void {
  const ids = threads.flatMap((thread) => ownSessionId(thread) ?? [])
  if (ids.length > 0) writeHostValue(store, NAME, [...readDeletedSessions(store), ...ids].slice(-MAX_KEPT))
}
