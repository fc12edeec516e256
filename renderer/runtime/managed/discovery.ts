/*
 * Asks the shell for the back end's address, starts a session with it, and publishes or withdraws
 * the connection as the session's socket opens and closes. A transport has to be bound first,
 * otherwise starting does nothing. The state is held in module variables, so there is at most one
 * session at a time. Ending it also invalidates a discovery that is still running, which then
 * stops at its next `isCurrent` check.
 */
import { ManagedLoopbackBootstrapSchema } from '../../contracts/records/hosts/attach.ts'
import { disposeConnectedHost } from '../connections/connectedHost.ts'
import {
  clearAllBoundedCatalogChanges,
  forgetLoopbackBoundedCatalogChanges,
} from '../connections/hostFlags.ts'
import { resetDroppedRuntimeInterests } from '../droppedRuntimeInterests.ts'
import { registerManagedLoopbackRoute } from '../routing/routeHost.ts'
import { markManagedAuthorityRetrying, resetManagedAuthority } from './authority.ts'
import { runManagedAuthorityDescriptor, type LoopbackHostRecord } from './authorityDescriptor.ts'
import { isLoopbackUrl, readPairingTokenFromUrl } from './loopbackAddress.ts'
import { createLoopbackHostClient, renewLoopbackSession } from './loopbackClient.ts'
import {
  managedLoopbackDesktopId,
  managedRootAuthorityKey,
  publishManagedLoopbackHost,
  setManagedLoopbackUnavailable,
} from './loopbackHost.ts'
import { createLoopbackRouteHost } from './loopbackRouting.ts'
import type { ManagedIpcTransport } from './ManagedIpcTransport.ts'
import { ManagedLoopbackSession } from './ManagedLoopbackSession.ts'
import { wireSessionToWindow } from './sessionWiring.ts'
import { SingleFlightRun } from './SingleFlightRun.ts'
import { setManagedLoopbackTerminalLeg } from '../../terminal/feed/terminalFeeds.ts'

/*
 * Keeps a desktop window connected to its own back end. The shell provides the back end's address and a
 * pairing token. A session reconnects its own socket; when it gives up, discovery asks the shell again.
 */

const DISCOVERY_RETRY_MS = 30_000

const guard = new SingleFlightRun()
let transport: ManagedIpcTransport | undefined
let intake: ManagedLoopbackSession | undefined
/** The connection to the window's own back end. Set while its event socket is open. */
let record: LoopbackHostRecord | undefined
/**
 * Not reset with the other state, so each connection gets a number that no earlier one had.
 */
let nextSeq = 0
let retryTimer: ReturnType<typeof setTimeout> | undefined

export function bindManagedIpcTransport(next: ManagedIpcTransport): void {
  // Binding the same transport again keeps the session. A different one ends it, since its
  // callbacks hold on to the old transport.
  if (transport && transport !== next) resetManagedLoopback()
  transport = next
}

/** Resolves when the first attempt to connect has ended, successfully or not. */
export function startManagedLoopback(): Promise<void> {
  return guard.run(discover)
}

/** Connects now instead of waiting for the next retry. */
export function restartManagedLoopbackDiscovery(): Promise<void> {
  cancelLoopbackDiscoveryRetry()
  return startManagedLoopback()
}

/**
 * Only reads the description again, over the open connection. If a read is still running, this
 * joins it.
 */
export function retryManagedAuthority(): void {
  if (!record) return
  markManagedAuthorityRetrying()
  void runManagedAuthorityDescriptor(record)
}

export function resetManagedLoopback(): void {
  cancelLoopbackDiscoveryRetry()
  endSession()
  transport = undefined
  setManagedLoopbackUnavailable(false)
  resetDroppedRuntimeInterests()
  clearAllBoundedCatalogChanges()
}

async function discover(isCurrent: () => boolean): Promise<void> {
  // Kept in a local variable, because `transport` can be replaced while the shell's answer is
  // awaited.
  const bound = transport
  // An existing session reconnects by itself, even if its socket is closed right now.
  if (!bound || intake) return
  // A failed call becomes null, which the schema rejects, so it leads to the same delayed retry as
  // an unusable answer.
  const answer = await bound.request('getManagedLoopbackBootstrap', []).catch(() => null)
  // Schedules no retry here: whatever invalidated this run also decides what happens next.
  if (!isCurrent()) return
  const bootstrap = ManagedLoopbackBootstrapSchema.safeParse(answer).data
  const pairingToken = bootstrap && readPairingTokenFromUrl(bootstrap.pairingUrl)
  if (!pairingToken || !isLoopbackUrl(bootstrap.endpoint)) return scheduleLoopbackDiscoveryRetry()

  const { endpoint } = bootstrap
  let wasActive = false
  const startOver = () => {
    setManagedLoopbackUnavailable(true)
    // Has to come before the restart. The session can give up while `discover` still awaits
    // `activate`, and a new start would then join that old run, or return early because `intake`
    // is set.
    endSession()
    // Wait before the retry if the session never became active. Otherwise a back end that rejects every new
    // token would be contacted in a tight loop.
    if (wasActive) void startManagedLoopback()
    else scheduleLoopbackDiscoveryRetry()
  }
  const session: ManagedLoopbackSession = new ManagedLoopbackSession({
    ...wireSessionToWindow(bound, endpoint),
    pairingToken,
    // These callbacks refer to `session` before it is assigned, so the constructor must not call
    // them.
    renewSession: () => renewLoopbackSession(endpoint, session),
    onActiveChanged(isActive) {
      // Stays true after the socket closes, so a session that worked once is replaced without the
      // 30-second wait.
      wasActive = true
      if (isActive) publishConnection(endpoint, session)
      else withdrawConnection()
      setManagedLoopbackTerminalLeg(isActive)
      setManagedLoopbackUnavailable(!isActive)
      // Comes last because it immediately makes views reload their watched threads. By then the
      // route has been registered or removed.
      bound.setLoopbackActive(isActive)
    },
    onCredentialExhausted: startOver,
    onRecoveryExhausted: startOver,
  })
  // Set before connecting, so that a reset during the first attempt can dispose the session.
  intake = session
  await session.activate()
}

/**
 * Runs each time the socket opens, also when the same session reconnects. Each time it creates a
 * new client and host object, which ends description reads for the previous one.
 */
function publishConnection(endpoint: string, session: ManagedLoopbackSession): void {
  cancelLoopbackDiscoveryRetry()
  const seq = nextSeq++
  const client = createLoopbackHostClient(endpoint, session)
  record = { intake: session, host: { seq, endpoint, client, authority: managedRootAuthorityKey(seq) } }
  registerManagedLoopbackRoute({
    desktopId: managedLoopbackDesktopId,
    host: createLoopbackRouteHost(client),
    isCurrent: () => session.isActive,
  })
  publishManagedLoopbackHost(record.host)
  // Started after the host is published, because the read stops at once if its host isn't the
  // current one.
  void runManagedAuthorityDescriptor(record)
}

function withdrawConnection(): void {
  if (record) disposeConnectedHost(record.host.authority)
  record = undefined
  registerManagedLoopbackRoute(null)
  forgetLoopbackBoundedCatalogChanges()
  // Also forgets the last host key, so the next connection gets a new generation even at the same
  // address.
  resetManagedAuthority()
  publishManagedLoopbackHost(null)
}

function endSession(): void {
  intake?.dispose()
  intake = undefined
  guard.invalidate()
}

function scheduleLoopbackDiscoveryRetry(): void {
  // Keeps a retry that is already pending, so repeated failures don't push it back. The timer's
  // callback has to clear `retryTimer`, which it does through the restart function. Otherwise the
  // old value would block all later retries.
  retryTimer ??= setTimeout(() => void restartManagedLoopbackDiscovery(), DISCOVERY_RETRY_MS)
}

function cancelLoopbackDiscoveryRetry(): void {
  clearTimeout(retryTimer)
  retryTimer = undefined
}
