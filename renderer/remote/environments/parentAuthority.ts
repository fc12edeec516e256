import type { MediaTicketRenewal } from '../../contracts/records/hosts/mediaTicket.ts'
import { t } from '../../frame/text/t.ts'
import type { RemoteHostClient } from '../../runtime/client/remoteHostClient.ts'
import { getManagedAuthorityFor, type EnvironmentParentRef } from '../../runtime/managed/authority.ts'
import { clientForServer } from '../clients/clientFor.ts'
import { findRemoteServer } from '../servers/remoteServerConnectionKey.ts'
import { remoteServers } from '../servers/state.ts'

/** The functions of a parent host that are needed to reach its environments. */
export interface ParentAuthority {
  certFingerprint: string | undefined
  accessToken: () => string | undefined
  /** Renews the token for the parent host. Concurrent callers share one renewal. */
  ensureLive: () => Promise<void>
  mintSocketTicket: () => Promise<MediaTicketRenewal>
  mintMediaTicket: (childTicket: string) => Promise<MediaTicketRenewal>
  renewMediaTicket: (ticket: string, signal?: AbortSignal) => Promise<MediaTicketRenewal>
  releaseMediaTicket: (ticket: string) => Promise<void>
}

/** Returns a key that is equal for references to the same parent host. */
export function parentKeyOf(parent: EnvironmentParentRef): string {
  return JSON.stringify(
    parent.kind === 'managed' ? ['managed', parent.hostDesktopId] : ['connection', parent.connectionId],
  )
}

export function parentUnavailable(): Error {
  return new Error(t("The parent host isn't available."))
}

/**
 * Returns the client of a parent host, through which other machines are reached. Throws if that host is
 * unknown or hasn't described itself yet.
 */
export function parentClient(parent: EnvironmentParentRef): RemoteHostClient {
  if (parent.kind === 'managed') {
    const client = getManagedAuthorityFor(parent)?.client
    if (!client) throw new Error(t("The host that this environment belongs to isn't available."))
    return client
  }
  const server = findRemoteServer(remoteServers.getState(), parent.connectionId)
  if (!server) throw parentUnavailable()
  return clientForServer(server)
}

const renewals = new Map<string, Promise<void>>()

export function ensurePairedGrantLive(parent: EnvironmentParentRef): Promise<void> {
  const key = parentKeyOf(parent)
  const renew = async () => {
    if (await parentClient(parent).refreshTokens()) return
    throw new Error("The paired server's grant could not be renewed.")
  }
  const renewal = renewals.get(key) ?? renew().finally(() => renewals.delete(key))
  renewals.set(key, renewal)
  return renewal
}

/**
 * Returns the functions of a parent host that are needed to reach its environments. Undefined if the host is
 * unknown.
 */
export function parentAuthorityFor(
  parent: EnvironmentParentRef,
  environmentId: string,
): ParentAuthority | undefined {
  const findParent = () =>
    parent.kind === 'managed'
      ? getManagedAuthorityFor(parent)
      : findRemoteServer(remoteServers.getState(), parent.connectionId)
  const known = findParent()
  if (!known) return undefined
  // Look up the parent host's client for each request, because it may be replaced.
  const ask = async <Result>(work: (client: RemoteHostClient) => Promise<Result>) =>
    work(parentClient(parent))
  return {
    certFingerprint: 'certFingerprint' in known ? known.certFingerprint : undefined,
    accessToken() {
      const token = findParent()?.accessToken
      return (typeof token === 'function' ? token() : token) || undefined
    },
    ensureLive: () => ensurePairedGrantLive(parent),
    mintSocketTicket: () => ask((client) => client.environmentWebSocketTicket(environmentId)),
    mintMediaTicket: (ticket) => ask((client) => client.environmentMediaTicket(environmentId, ticket)),
    renewMediaTicket: (ticket, signal) =>
      ask((client) => client.renewEnvironmentMediaTicket(environmentId, ticket, signal)),
    releaseMediaTicket: (ticket) =>
      findParent()
        ? ask((client) => client.releaseEnvironmentMediaTicket(environmentId, ticket))
        : Promise.resolve(),
  }
}
