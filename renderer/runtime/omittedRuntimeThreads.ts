/*
 * Hosts omit the runtime events of threads that a window didn't request, and list these threads next to the
 * event. This module attaches the list to the event object, so that the code in between needn't pass it on.
 */

const omitted = new WeakMap<object, readonly string[]>()

/** Attaches the list of threads whose events the host has omitted. Returns the event itself. */
export function markOmittedRuntimeThreads<Event extends object>(
  event: Event,
  threadIds: readonly string[] | undefined,
): Event {
  if (threadIds) omitted.set(event, threadIds)
  return event
}

export function omittedRuntimeThreadsOf(event: unknown): readonly string[] | undefined {
  return typeof event === 'object' && event !== null ? omitted.get(event) : undefined
}
