import type { SessionConfigOption, Thread } from '../../contracts/records/threads/thread.ts'

/*
 * Options, such as models, that a running agent itself offers for its session. They are never stored. If the
 * host sends a thread without them, the known ones are kept as long as the session is the same.
 */

export function stripSessionConfigOptions(thread: Thread): Thread {
  if (!('sessionConfigOptions' in thread)) return thread
  const { sessionConfigOptions: _options, ...rest } = thread
  return rest as Thread
}

export function preserveSessionConfigOptions(previous: Thread, next: Thread): Thread {
  if (next.sessionConfigOptions !== undefined || !previous.sessionConfigOptions) return next
  const isSameSession =
    next.status !== 'inactive' &&
    !next.archived &&
    next.agentKind === previous.agentKind &&
    previous.sessionRef !== undefined &&
    next.sessionRef !== undefined &&
    next.sessionRef.providerSessionId === previous.sessionRef.providerSessionId &&
    next.sessionRef.executionIdentity === previous.sessionRef.executionIdentity
  return isSameSession ? { ...next, sessionConfigOptions: previous.sessionConfigOptions } : next
}

/** Returns the option in which the user selects, for example, the `model` or the `effort` of the session. */
export function selectOptionOfRole(thread: Thread, role: string): SessionConfigOption | undefined {
  return thread.sessionConfigOptions?.find((option) => option.type === 'select' && option.role === role)
}
