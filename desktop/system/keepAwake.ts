/*
 * Combines the user's settings with the set of threads that are working, and holds at most one
 * keep-awake request at a time. Thread events change the set, and window notices cause the
 * settings to be read again; both end in `update`, which compares the wanted state with the held
 * one.
 */
import type { HostContext } from '../../host/hostContext.ts'
import { isActiveThreadStatus } from '../../renderer/contracts/records/threads/threadStatus.ts'
import type { System } from './createSystem.ts'

type Watched = Pick<HostContext, 'events' | 'signals'> & { settings: Pick<HostContext['settings'], 'read'> }

/**
 * Keeps the machine or its display awake, as configured in the user's settings. Returns a function that stops
 * this.
 */
export function keepAwake({ settings, events, signals }: Watched, system: System): () => void {
  const working = new Set<string>()
  let held: { what: string; release(): void } | undefined

  function update() {
    const { preventSleepWhen, preventScreenLockWhen, remoteAccessEnabled } = settings.read()
    const now = {
      always: true,
      working: working.size > 0,
      'remote-access': remoteAccessEnabled,
      'computer-use': false,
    }
    const holds = (conditions: typeof preventSleepWhen) => conditions.some((condition) => now[condition])
    // The display wins if both lists apply: with `always` for sleep and `working` for the screen
    // lock, a working thread switches `system` to `display`, and back when it ends.
    const what = holds(preventScreenLockWhen) ? 'display' : holds(preventSleepWhen) ? 'system' : undefined
    // Without this check, every thread event would release the request and start another.
    if (what === held?.what) return
    held?.release()
    held = what && { what, release: system.keepAwake(what) }
  }

  function note(threadId: string, isWorking: boolean) {
    if (isWorking) working.add(threadId)
    else working.delete(threadId)
    update()
  }

  const stops = [
    events.subscribe(({ event }) => {
      if (event.type === 'thread-state') note(event.threadId, isActiveThreadStatus(event.status))
      else if (event.type === 'thread-exited') note(event.threadId, false)
    }),
    signals.onThreadRemoved((threadId) => note(threadId, false)),
    signals.onWindowNotice(update),
  ]
  // Applies conditions that already hold, such as `always`, without waiting for an event.
  update()
  return () => {
    // Unsubscribe first, so that no later event can make a new request that nobody releases.
    for (const stop of stops) stop()
    held?.release()
  }
}
