import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import { StandaloneAttachInfoSchema } from '../../contracts/records/hosts/attach.ts'
import type { SshConnection } from '../../contracts/records/hosts/sshConnection.ts'
import { t } from '../../frame/text/t.ts'
import { callHost } from '../../runtime/bridge.ts'
import { isHostConnectionError, RemoteRequestError } from '../../runtime/client/errors.ts'
import { hasDesktopPreload } from '../../runtime/hostObjects.ts'
import type { PairingRequest, RemoteServer } from '../servers/types.ts'
import { pairHost } from './pair.ts'
import { isLoopbackPairingUrl } from './pairingIntent.ts'
import { normalizePairingEndpoint, parsePairingLink, splitPairingToken } from './pairingLink.ts'

export async function pairServer({ endpoint, token }: PairingRequest): Promise<RemoteServer> {
  const pairAt = (address: string) =>
    pairHost({ endpoint: address, ...splitPairingToken(token), transport: { kind: 'direct' } })
  const secure = normalizePairingEndpoint(endpoint).replace(/^http:/, 'https:')
  const isNear = isLoopbackPairingUrl(secure)
  try {
    return await pairAt(endpoint).catch((error: unknown) => {
      // The user may have omitted the scheme. For machines in the same network, http is assumed then, but
      // hosts accept http only from their own machine. So try https as well.
      if (endpoint.startsWith('https:') || isNear || !isWithoutHost(error)) throw error
      return pairAt(secure)
    })
  } catch (error) {
    const isSecure = !isNear || endpoint.startsWith('https:')
    const mayBeUntrusted = isSecure && !hasDesktopPreload() && secure !== globalThis.location?.origin
    if (!mayBeUntrusted || !isHostConnectionError(error)) throw error
    // The host may have a self-signed certificate. Browsers reject these, but only report that there was no
    // response, so tell the user what to do.
    throw new Error(
      t(
        "{address} can't be reached. If that host uses a self-signed certificate, open the address in this browser and accept it, then try again.",
        { address: secure },
      ),
      { cause: error },
    )
  }
}

/** Whether no host has answered: there was no response, or only a page that redirects browsers to https. */
const isWithoutHost = (error: unknown): boolean =>
  isHostConnectionError(error) || (error instanceof RemoteRequestError && error.code === 'invalid_response')

/**
 * Pairs with a host over SSH. This window's own host opens the tunnel, and requests a credential from the
 * other machine.
 */
export async function pairSshServer(connection: SshConnection): Promise<RemoteServer> {
  const machine = await callHost('sshConnect', { connection, issuePairingCredential: true })
  try {
    const { endpoint, pairingCredential } = machine
    if (!pairingCredential)
      throw new Error(
        t("The machine didn't provide a credential for pairing. Update Quorvane there, then connect again."),
      )
    return await pairHost({ endpoint, credential: pairingCredential, transport: { kind: 'ssh', connection } })
  } catch (error) {
    // The tunnel isn't needed any more. If it can't be closed now, it closes together with the desktop app.
    ignoreFailure(callHost('sshDisconnect', { connectionId: connection.id }))
    throw error
  }
}

/** Pairs a desktop window with the standalone server to which it is attached. */
export async function ensureStandaloneOwner(attach: unknown): Promise<RemoteServer> {
  const { data: info } = StandaloneAttachInfoSchema.safeParse(attach)
  if (!info || !parsePairingLink(info.pairingUrl)) throw new Error('Invalid standalone attach configuration.')
  return pairServer({ endpoint: info.endpoint, token: info.pairingUrl })
}
