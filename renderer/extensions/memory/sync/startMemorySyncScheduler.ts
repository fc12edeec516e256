/*
 * Starts a background sync shortly after a paired host comes online, shortly after sharing is
 * switched on, and every five minutes. All these triggers share one timer, so a burst of them
 * leads to one run. The returned function has to be called to end the timers and both
 * subscriptions.
 */
import { ignoreFailure } from '../../../contracts/helpers/ignoreFailure.ts'
import { useSharedSettingsStore } from '../../../contracts/settings/sharedSettingsStore.ts'
import { remoteServers } from '../../../remote/servers/state.ts'
import { isRemoteHttpWebsocketTransport } from '../../../runtime/clientRuntime.ts'
import { isMemoryShared, syncMemoryAcrossEnvironments } from './syncMemory.ts'

const AFTER_CONNECTING_MS = 800
const AFTER_SWITCHING_ON_MS = 200
const INTERVAL_MS = 300_000

/** Syncs the memory between this machine and its paired hosts. Returns a function that stops this. */
export function startMemorySyncScheduler(): () => void {
  if (isRemoteHttpWebsocketTransport()) return () => undefined
  let timer: ReturnType<typeof setTimeout> | undefined
  function schedule(delayMs = AFTER_CONNECTING_MS): void {
    // A new trigger replaces a waiting one: two hosts that connect 300 ms apart cause one sync,
    // 800 ms after the second.
    clearTimeout(timer)
    timer = setTimeout(() => ignoreFailure(syncMemoryAcrossEnvironments()), delayMs)
  }

  // Empty at first, so hosts that are already online count as new at the first change of the
  // store.
  let online = new Set<string>()
  const stopHosts = remoteServers.subscribe(({ runtime }) => {
    const now = new Set(Object.keys(runtime).filter((key) => runtime[key]?.status === 'online'))
    // Going from {a} to {a, b} schedules a sync, but going back to {a} doesn't.
    if ([...now].some((key) => !online.has(key))) schedule()
    online = now
  })
  let wasShared = false
  const stopSettings = useSharedSettingsStore.subscribe(() => {
    const isShared = isMemoryShared()
    if (isShared && !wasShared) schedule(AFTER_SWITCHING_ON_MS)
    wasShared = isShared
  })
  // Keeps ticking while sharing is off. The sync itself checks the setting and then returns
  // without contacting a host.
  const interval = setInterval(() => schedule(0), INTERVAL_MS)
  return () => {
    clearTimeout(timer)
    clearInterval(interval)
    stopHosts()
    stopSettings()
  }
}
