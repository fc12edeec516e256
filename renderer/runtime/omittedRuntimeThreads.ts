/*
 * Hosts leave out the runtime events of threads that a window did not ask for, and name these threads beside the event.
 * The names travel with the event object, through code that knows nothing of them.
 */

const omitted = new WeakMap<object, readonly string[]>()

/** Answers the event itself. */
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
