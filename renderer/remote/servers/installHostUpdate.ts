import { askToConfirm } from '../../frame/controls/askToConfirm.ts'
import { translateErrorMessage } from '../../frame/text/describeError.ts'
import { t } from '../../frame/text/t.ts'
import { callHost } from '../../runtime/bridge.ts'
import { RemoteRequestError } from '../../runtime/client/errors.ts'
import { forgetViewedThreadsOfHost } from '../../runtime/history/viewedThreads.ts'
import { dropKey, setKey } from '../../state/app/recordKeys.ts'
import { requireClient } from '../clients/clientFor.ts'
import { setRemoteServerStatus } from '../clients/serverStatus.ts'
import { withClient } from '../clients/withClient.ts'
import { cancelConnect, reconnectServer } from '../connect/connections.ts'
import { connectServer, markServerConnecting } from '../connect/connectServer.ts'
import { closeRemoteServerEventSocket } from '../connect/eventSocket.ts'
import { cancelScheduledRefresh } from '../connect/refresh.ts'
import { connectionIncarnation } from '../vault/connectionIncarnation.ts'
import { beginUpdateRequest, forgetHostUpdate, isUpdatedFromHere } from './hostUpdates.ts'
import { findRemoteServer } from './remoteServerConnectionKey.ts'
import { remoteServers } from './state.ts'

/** How long a host may take to restart into an update. It may have to unpack files and migrate data first. */
const RESTART_DEADLINE_MS = 180_000
const POLL_INTERVAL_MS = 1500

const serverOf = (key: string) => findRemoteServer(remoteServers.getState(), key)

/**
 * Asks the user for confirmation if updating the host stops its agents. Call this before `installHostUpdate`.
 */
export async function confirmHostUpdate(key: string): Promise<boolean> {
  const server = serverOf(key)
  if (!server || !isUpdatedFromHere(key)) return true
  return askToConfirm({
    title: t('Update {name}?', { name: server.label }),
    body: t('Agents that are working there will be stopped.'),
    confirmLabel: t('Install and restart'),
  })
}

/**
 * Makes the host install the update that it has downloaded, and restart. Returns before the host is back;
 * meanwhile, its status shows the progress.
 */
export async function installHostUpdate(key: string): Promise<void> {
  const { hostUpdates, hostUpdateRestarts } = remoteServers.getState()
  if (hostUpdateRestarts[key] !== undefined) return
  const isKnown = serverOf(key) !== undefined
  const status = hostUpdates[key]?.status
  const incarnation = connectionIncarnation.current(key)
  const isSamePairing = () => connectionIncarnation.isCurrent(key, incarnation)
  try {
    if (isUpdatedFromHere(key)) await replaceSshHost(key)
    else await withClient(key, (client) => client.installHostUpdate())
  } catch (error) {
    if (error instanceof RemoteRequestError && error.code === 'host_update_not_ready' && isSamePairing()) {
      beginUpdateRequest(key)
      forgetHostUpdate(key)
    }
    throw error
  }
  if (!isKnown || status?.type !== 'downloaded' || !isSamePairing()) return
  beginUpdateRequest(key)
  leaveHostAlone(key)
  forgetViewedThreadsOfHost(key)
  remoteServers.setState((state) => ({
    hostUpdates: dropKey(state.hostUpdates, key),
    hostUpdateRestarts: setKey(state.hostUpdateRestarts, key, status.version),
  }))
  showConnecting(key)
  void waitForRestart(key, status.version, isSamePairing)
}

/**
 * Replaces the host program on an SSH machine with this desktop's newer version. The host keeps its address,
 * so this client can reconnect to it.
 */
async function replaceSshHost(key: string): Promise<void> {
  const server = serverOf(key)
  if (server?.transport?.kind !== 'ssh') return
  await callHost('sshConnect', { connection: server.transport.connection, replacesHost: true })
}

async function waitForRestart(key: string, version: string, isSamePairing: () => boolean): Promise<void> {
  const isCurrent = () =>
    isSamePairing() &&
    remoteServers.getState().hostUpdateRestarts[key] === version &&
    serverOf(key) !== undefined
  const result = await pollUntil({
    isCurrent,
    deadlineMs: RESTART_DEADLINE_MS,
    intervalMs: POLL_INTERVAL_MS,
    isTerminalError: (error) =>
      error instanceof RemoteRequestError && error.code === 'protocol_version_mismatch',
    async attempt() {
      // The old version keeps responding until it exits, so compare the versions.
      if ((await requireClient(key).environment()).appVersion !== version) return false
      await connectServer(key, { isCurrent, resyncInterestedThreads: true })
      const isBack = remoteServers.getState().runtime[key]?.status === 'online'
      if (isBack && serverOf(key)?.appVersion === version) return true
      closeRemoteServerEventSocket(key)
      showConnecting(key)
      return false
    },
  })
  const endWait = () => {
    remoteServers.setState(({ hostUpdateRestarts }) => ({
      hostUpdateRestarts: dropKey(hostUpdateRestarts, key),
    }))
  }
  if (result.status === 'cancelled') {
    if (remoteServers.getState().hostUpdateRestarts[key] === version) endWait()
    return
  }
  if (result.status === 'connected') return endWait()
  leaveHostAlone(key)
  if (result.status === 'terminal-error')
    setRemoteServerStatus(key, 'error', translateErrorMessage(result.error))
  else setRemoteServerStatus(key, 'offline', t('remote.server.unreachable'))
  endWait()
  if (result.status === 'timeout') await reconnectServer(key)
}

function leaveHostAlone(key: string): void {
  cancelConnect(key)
  cancelScheduledRefresh(key)
  closeRemoteServerEventSocket(key)
}

function showConnecting(key: string): void {
  const server = serverOf(key)
  if (server) markServerConnecting(server, { keepsKnownFailure: false })
}

type PollResult =
  | { status: 'connected' }
  | { status: 'timeout' }
  | { status: 'cancelled' }
  | { status: 'terminal-error'; error: unknown }

interface PollOptions {
  /** Returns false if the result is no longer needed. */
  isCurrent: () => boolean
  /** Called repeatedly until it resolves with true. A rejection counts as false. */
  attempt: () => Promise<boolean>
  /** Whether further attempts are pointless after this error. */
  isTerminalError: (error: unknown) => boolean
  deadlineMs: number
  intervalMs: number
}

async function pollUntil(options: PollOptions): Promise<PollResult> {
  const { isCurrent, isTerminalError, deadlineMs, intervalMs } = options
  const end = Date.now() + deadlineMs
  while (isCurrent() && Date.now() < end) {
    const outOfTime = createTimer(end - Date.now())
    const attempt = options.attempt().catch((error: unknown) => {
      if (isTerminalError(error)) return { error }
      return false
    })
    const result = await Promise.race([attempt, outOfTime.done.then(() => 'timeout' as const)])
    outOfTime.cancel()
    if (result === 'timeout') break
    if (result === true) return { status: 'connected' }
    if (result) return { status: 'terminal-error', error: result.error }
    await createTimer(Math.min(intervalMs, end - Date.now())).done
  }
  return { status: isCurrent() ? 'timeout' : 'cancelled' }
}

function createTimer(ms: number): { done: Promise<void>; cancel: () => void } {
  let timer: ReturnType<typeof setTimeout> | undefined
  const done = new Promise<void>((resolve) => {
    timer = setTimeout(resolve, Math.max(0, ms))
  })
  return { done, cancel: () => clearTimeout(timer) }
}
