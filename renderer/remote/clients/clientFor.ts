import { t } from '../../frame/text/t.ts'
import { toast } from '../../frame/toast/toast.ts'
import { hostUnreachableError, isRefusedRefreshGrant } from '../../runtime/client/errors.ts'
import type { RemoteHostClient } from '../../runtime/client/remoteHostClient.ts'
import type { TokenLifecycle } from '../../runtime/client/tokenRefresh.ts'
import { PerHost } from '../../runtime/connections/connectedHost.ts'
import { hostClockOf } from '../../runtime/connections/hostClocks.ts'
import { hostSocketChanged, isConnectionLive } from '../../runtime/connections/hostEventSocketRegistry.ts'
import { TokenRenewalTimer } from '../../runtime/sockets/tokenRenewalTimer.ts'
import { usePanelStore } from '../../state/panels/usePanelStore.ts'
import { machineNameOf } from '../servers/machineNameOf.ts'
import { findRemoteServer, remoteServerConnectionKey } from '../servers/remoteServerConnectionKey.ts'
import { remoteServers } from '../servers/state.ts'
import type { ClientFactory, RemoteServer } from '../servers/types.ts'
import { updateServerRecord } from '../servers/updateServerRecord.ts'
import { connectionIncarnation } from '../vault/connectionIncarnation.ts'
import { forgetRefreshToken, refreshTokenForSubject } from '../vault/refreshTokens.ts'
import {
  dropRefusedRefreshToken,
  persistRefreshedTokens,
  runTokenRefreshExclusive,
} from '../vault/tokenOwner.ts'
import { connectionSubject, type TokenSubject } from '../vault/tokenSubject.ts'
import { connectionTokenOwner } from './connectionTokens.ts'
import { environmentSessions } from './environmentClients.ts'
import { setSessionExpired } from './serverStatus.ts'

interface CachedClient {
  endpoint: string
  accessToken: string
  certFingerprint: string | undefined
  incarnation: number
  factory: ClientFactory
  client: RemoteHostClient
}

const clients = new PerHost<CachedClient>()
const renewals = new PerHost<TokenRenewalTimer>((renewal) => renewal.dispose())

/**
 * Returns the client of a paired host. Throws if the host is reached through another one that is unknown or
 * hasn't described itself yet.
 */
export function clientForServer(server: RemoteServer): RemoteHostClient {
  if (server.transport?.kind === 'environment') {
    const session = environmentSessions.sessionFor(server)
    if (!session) throw new Error(t("The parent host isn't available."))
    return session.client
  }
  const key = remoteServerConnectionKey(server)
  const stored = findRemoteServer(remoteServers.getState(), key)
  const isStored = stored?.endpoint === server.endpoint
  const wanted = {
    endpoint: server.endpoint,
    accessToken: isStored ? stored.accessToken : server.accessToken,
    certFingerprint: (stored ?? server).certFingerprint,
    incarnation: connectionIncarnation.current(key),
    factory: remoteServers.getState().clientFactory,
  }
  const cached = isStored ? clients.get(key) : undefined
  if (cached && isSameClient(cached, wanted)) return cached.client

  const client = wanted.factory(wanted.endpoint, wanted.accessToken || undefined)
  client.setTokenLifecycle(createTokenLifecycle(key, wanted.endpoint, wanted.incarnation))
  client.isConnected = () => isConnectionLive(key)
  client.isAwaited = () => isStored
  client.machineName = () => machineNameOf(key)
  client.hostClock = hostClockOf(key)
  if (wanted.certFingerprint) client.setCertFingerprintPin(wanted.certFingerprint)
  if (isStored) clients.set(key, { ...wanted, client })
  return client
}

export function requireClient(connectionKey: string): RemoteHostClient {
  const server = findRemoteServer(remoteServers.getState(), connectionKey)
  if (!server) throw new Error(t("This client isn't paired with that host."))
  return clientForServer(server)
}

/**
 * Schedules the renewal of the host's access token. A new pairing calls this with the expiry of its first
 * token.
 */
export function scheduleTokenRenewal(connectionKey: string, expiresAt: string): void {
  const begin = () => new TokenRenewalTimer(() => renewTokens(connectionKey))
  renewals.getOrMake(connectionKey, begin).schedule(expiresAt)
}

export function disposeSessionRenewal(connectionKey: string): void {
  clients.end(connectionKey)
  renewals.end(connectionKey)
}

async function renewTokens(connectionKey: string): Promise<void> {
  if (!findRemoteServer(remoteServers.getState(), connectionKey)) return disposeSessionRenewal(connectionKey)
  try {
    await requireClient(connectionKey).refreshTokens()
  } catch (error) {
    // Ignore the error if the host refuses the token. Retrying wouldn't help, and the next request shows the
    // error to the user.
    if (!isRefusedRefreshGrant(error)) throw error
  }
}

/**
 * Creates the functions with which a host's client reads its tokens, stores new ones and reports refused
 * ones.
 */
export function createTokenLifecycle(
  key: string,
  endpoint: string,
  incarnation: number,
  subject: TokenSubject = connectionSubject(key),
): TokenLifecycle {
  const owner = connectionTokenOwner(key, endpoint, incarnation, subject)
  return {
    accessToken: () => (owner.isCurrent() ? owner.current().accessToken : undefined),
    refreshToken: () => (owner.isCurrent() ? refreshTokenForSubject(subject) : undefined),
    async onTokensRefreshed(tokens) {
      if (!owner.isCurrent()) return
      scheduleTokenRenewal(key, tokens.accessTokenExpiresAt)
      await persistRefreshedTokens(owner, tokens)
    },
    runExclusive: (refresh) =>
      runTokenRefreshExclusive(owner, refresh).catch(async (error: unknown) => {
        const isAnother =
          subject.kind === 'connection' && isRefusedRefreshGrant(error) && (await isOtherHost(key, endpoint))
        if (!isAnother) throw error
        warnOfOtherHost(key)
        throw hostUnreachableError(error)
      }),
    onUnauthorized(refreshFailure) {
      if (!owner.isCurrent() || !isRefusedRefreshGrant(refreshFailure)) return
      forgetRefreshToken(subject)
      dropRefusedRefreshToken(subject)
      setSessionExpired(key)
      // A machine behind another host is paired again through that host, without a link. So only mark other
      // hosts as refused.
      if (subject.kind === 'connection') updateServerRecord(key, (server) => ({ ...server, isRefused: true }))
    },
  }
}

/**
 * Whether the address now leads to another machine's host, for example because of port forwarding or a new
 * lease from the router.
 */
async function isOtherHost(key: string, endpoint: string): Promise<boolean> {
  const server = findRemoteServer(remoteServers.getState(), key)
  const client = remoteServers.getState().clientFactory(endpoint)
  client.setCertFingerprintPin(server?.certFingerprint)
  const present = await client.environment().catch(() => undefined)
  if (!present || !server) return false
  const hasOtherKey = server.hostKey && present.identity && present.identity.key !== server.hostKey
  return present.desktopId !== server.desktopId || Boolean(hasOtherKey)
}

const notices = new PerHost<() => void>((withdraw) => withdraw())

/**
 * Warns the user that another host responds at this address. It may be the same machine after being set up
 * again, which will reject this device until it is paired again.
 */
function warnOfOtherHost(key: string): void {
  const { label = '' } = findRemoteServer(remoteServers.getState(), key) ?? {}
  if (notices.get(key) !== undefined) return
  const notice = toast.warning(t('Another host answers at the address of {host}', { host: label }), {
    description: t('If it was set up again, pair this device with it again.'),
    timeout: 0,
    actionProps: {
      children: t('Pair with link'),
      onPress: () => usePanelStore.getState().openSettingsSection('remoteServers'),
    },
  })
  // Close the warning once the right host is connected again.
  const stop = hostSocketChanged.listen((changed) => {
    if (changed === key && isConnectionLive(key)) notices.end(key)
  })
  notices.set(key, () => {
    stop()
    toast.close(notice)
  })
}

function isSameClient(cached: CachedClient, wanted: Omit<CachedClient, 'client'>): boolean {
  return (
    cached.endpoint === wanted.endpoint &&
    cached.accessToken === wanted.accessToken &&
    cached.certFingerprint === wanted.certFingerprint &&
    cached.incarnation === wanted.incarnation &&
    cached.factory === wanted.factory
  )
}
