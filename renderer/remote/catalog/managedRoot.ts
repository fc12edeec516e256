/*
 * Follows the connection to the window's own back end and turns its changes, notices and errors
 * into reads of the lists and a published status. Each new connection leads through
 * `followConnection` to `readFirstPage`, which ends in `ready`, a delayed retry or `failed`. The
 * retry timer, the retry count and the broken lists are shared by these functions and reset
 * together by `beginAfresh`. A read compares its connection with the current one after waiting,
 * because an answer from a replaced connection must not change the status.
 */
import { NEGOTIATED_READ_LIMITS } from '../../contracts/wire/readLimits.ts'
import { translateErrorMessage } from '../../frame/text/describeError.ts'
import { t } from '../../frame/text/t.ts'
import { toast } from '../../frame/toast/toast.ts'
import { readBridge } from '../../runtime/bridge.ts'
import {
  applyCatalogSnapshot,
  forgetCatalogSync,
  noteRemoteCatalogChange,
  resetCatalogSyncPasses,
  restartCatalogSync,
} from '../../runtime/catalogSync/catalogSync.ts'
import type { CatalogKind } from '../../runtime/catalogSync/owners.ts'
import { catalogRemovalMark } from '../../runtime/catalogSync/removeRows.ts'
import { CATALOG_KINDS } from '../../runtime/catalogSync/state.ts'
import { isBoundedReadProtocolError } from '../../runtime/client/boundedReads.ts'
import { getManagedAuthorityStatus } from '../../runtime/managed/authority.ts'
import { restartManagedLoopbackDiscovery, retryManagedAuthority } from '../../runtime/managed/discovery.ts'
import {
  getManagedLoopbackHost,
  isManagedLoopbackUnavailable,
  subscribeCatalogChangeNotices,
  subscribeManagedLoopbackHost,
  subscribeManagedLoopbackUnavailable,
  type CatalogChangeNotice,
  type ManagedLoopbackHost,
} from '../../runtime/managed/loopbackHost.ts'
import { bumpCatalogGenerations } from './generations.ts'
import { forgetManagedSequences, handleManagedHostEvent } from './managedEvents.ts'
import {
  isManagedRootHost,
  MANAGED_ROOT_CATALOG_KEY as KEY,
  managedHostUnavailableError,
} from './managedHost.ts'
import { registerManagedRootOwner } from './managedRootOwner.ts'
import { managedRootCatalogStatus, publishManagedRootCatalogStatus as publish } from './managedRootStatus.ts'

/*
 * Keeps the projects and threads of a desktop window in sync with its own back end. On each new connection,
 * this module reads the first page of both lists. The module `catalogSync`, which also reads the lists of
 * paired hosts, reads the other pages.
 */

const MAX_RETRIES = 5
/**
 * The delay doubles with each retry: 500, 1000, 2000, 4000 and 8000 ms. The sixth failed attempt
 * in a row is therefore reported, after about 15.5 seconds of waiting plus the requests
 * themselves.
 */
const FIRST_RETRY_MS = 500

let isInstalled = false
/** The connection over which the first page of projects and threads is being read. */
let reading: ManagedLoopbackHost | undefined
let retryTimer: ReturnType<typeof setTimeout> | undefined
let retries = 0
/**
 * Lists for which the back end violated the protocol. An entry is removed once a valid page of its list
 * arrives.
 */
const brokenKinds = new Set<CatalogKind>()

/**
 * The owner is registered first, since applying a page depends on its functions. The final call to
 * `followConnection` handles a connection that already existed before the subscription.
 */
export function installManagedRootCatalogRuntime(): void {
  if (isInstalled || !isManagedRootHost()) return
  isInstalled = true
  registerManagedRootOwner({ onCommitted: noteCommit, onProtocolError: noteProtocolError })
  subscribeManagedLoopbackHost(followConnection)
  subscribeManagedLoopbackUnavailable(publishWithoutConnection)
  subscribeCatalogChangeNotices(takeNotice)
  readBridge()?.onSupervisorEvent?.(handleManagedHostEvent)
  followConnection()
}

/**
 * Covers both kinds of failure. If a connection exists, the first page is read again over it.
 * Otherwise that read returns at once, and the status is published when the restarted discovery
 * has finished.
 */
export function retryManagedRootCatalog(): void {
  beginAfresh()
  publish({ status: 'starting' })
  retryManagedAuthority()
  void restartManagedLoopbackDiscovery().then(publishWithoutConnection)
  void readFirstPage()
}

/**
 * Runs when a connection appears, is replaced or is lost. The reset comes first, so that a retry
 * scheduled for the old connection can't fire later.
 */
function followConnection(): void {
  beginAfresh()
  forgetManagedSequences()
  bumpCatalogGenerations(KEY)
  if (getManagedLoopbackHost()) return void readFirstPage()
  forgetCatalogSync(KEY)
  publishWithoutConnection()
}

function publishWithoutConnection(): void {
  // This also runs after discovery has finished, when a connection may exist. The status then
  // belongs to `readFirstPage` and must not be overwritten.
  if (getManagedLoopbackHost()) return
  const authority = getManagedAuthorityStatus()
  if (authority.status === 'failed') publish(authority)
  else if (isManagedLoopbackUnavailable()) fail(managedHostUnavailableError().message)
  else publish({ status: 'starting' })
}

function takeNotice(notice: CatalogChangeNotice): void {
  if (!getManagedLoopbackHost()) return
  // After a failure, any notice shows that the back end is reachable, so the first page is read
  // again with all retries available. Otherwise `catalogSync` handles the notice.
  if (managedRootCatalogStatus().status === 'failed') {
    beginAfresh()
    void readFirstPage()
  } else if (notice === 'resync-required') restartCatalogSync(KEY)
  else noteRemoteCatalogChange(KEY, notice)
}

async function readFirstPage(): Promise<void> {
  const host = getManagedLoopbackHost()
  // Prevents two reads over the same connection. A read over a new connection may start while the
  // old one is still pending.
  if (!host || reading === host) return
  reading = host
  publish({ status: 'starting' })
  resetCatalogSyncPasses(KEY)
  // Taken before the request, so that it is older than the data in the page it is applied with.
  const mark = catalogRemovalMark()
  try {
    const read = { order: 'manual', threadLimit: 100, summaries: false, ...NEGOTIATED_READ_LIMITS } as const
    const { negotiation, page } = await host.client.boundedShellSnapshot(read)
    // The connection was replaced during the request, and `followConnection` has already dealt
    // with the new state.
    if (getManagedLoopbackHost() !== host) return
    if (negotiation !== 'bounded') {
      return fail(t('This host is too old to list its projects here. Update it first.'))
    }
    beginAfresh()
    // The rows are applied before `ready` is published, because `managedRootCatalogRead` resolves
    // on that status and its callers expect the rows.
    applyCatalogSnapshot(KEY, page, mark)
    publish({ status: 'ready' })
  } catch (error) {
    if (getManagedLoopbackHost() !== host) return
    // A protocol error isn't retried. Other errors are, and the status remains `starting` until
    // the retries are used up.
    if (isBoundedReadProtocolError(error)) fail(describeProtocolError(error))
    else if (retries < MAX_RETRIES)
      retryTimer = setTimeout(() => void readFirstPage(), FIRST_RETRY_MS * 2 ** retries++)
    else fail(translateErrorMessage(error) || t("Projects and threads couldn't be loaded."))
  } finally {
    // If a read over a newer connection has begun, `reading` belongs to that one. Clearing it here
    // would allow a second read beside it.
    if (reading === host) reading = undefined
  }
}

function noteProtocolError(error: unknown, kind: CatalogKind | undefined): void {
  // An error that can't be attributed to one list counts against all of them.
  for (const broken of kind ? [kind] : CATALOG_KINDS) brokenKinds.add(broken)
  const message = describeProtocolError(error)
  fail(message)
  toast.danger(message)
}

function noteCommit(kind: CatalogKind): void {
  // `delete` returns false for a list that wasn't broken, so ordinary commits don't touch the
  // status. If both lists are broken, a valid page of threads alone leaves it at `failed`, and
  // only the projects' page makes it `ready`.
  if (brokenKinds.delete(kind) && brokenKinds.size === 0) publish({ status: 'ready' })
}

function beginAfresh(): void {
  clearTimeout(retryTimer)
  retries = 0
  brokenKinds.clear()
}

const fail = (message: string) => publish({ status: 'failed', message, retrying: false })

const describeProtocolError = (error: unknown) =>
  translateErrorMessage(error) || t("The host's list of projects and threads can't be read.")
