import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import { StandaloneAttachInfoSchema } from '../../contracts/records/hosts/attach.ts'
import type { SshConnection } from '../../contracts/records/hosts/sshConnection.ts'
import { t } from '../../frame/text/t.ts'
import { callHost } from '../../runtime/bridge.ts'
import type { PairingRequest, RemoteServer } from '../servers/types.ts'
import { pairHost } from './pair.ts'
import { parsePairingLink, splitPairingToken } from './pairingLink.ts'

export function pairServer({ endpoint, token }: PairingRequest): Promise<RemoteServer> {
  return pairHost({ endpoint, ...splitPairingToken(token), transport: { kind: 'direct' } })
}

/** This window's own host opens the tunnel, and asks the helper on the other machine for a credential. */
export async function pairSshServer(connection: SshConnection): Promise<RemoteServer> {
  const machine = await callHost('sshConnect', { connection, issuePairingCredential: true })
  try {
    const { endpoint, pairingCredential } = machine
    if (!pairingCredential)
      throw new Error(
        t('The machine gave no credential for pairing. Update Quorvane there, then connect again.'),
      )
    return await pairHost({ endpoint, credential: pairingCredential, transport: { kind: 'ssh', connection } })
  } catch (error) {
    // The tunnel goes with the desktop at the latest.
    ignoreFailure(callHost('sshDisconnect', { connectionId: connection.id }))
    throw error
  }
}

/** Pairs a desktop window with the server that it belongs to. */
export async function ensureStandaloneOwner(attach: unknown): Promise<RemoteServer> {
  const { data: info } = StandaloneAttachInfoSchema.safeParse(attach)
  if (!info || !parsePairingLink(info.pairingUrl)) throw new Error('Invalid standalone attach configuration.')
  return pairServer({ endpoint: info.endpoint, token: info.pairingUrl })
}
