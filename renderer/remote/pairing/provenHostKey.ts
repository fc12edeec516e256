import type { HostEnvironmentDescriptor } from '../../contracts/records/hosts/hostEnvironment.ts'
import { signedIdentity } from '../../contracts/wire/signedIdentity.ts'
import type { RemoteHostClient } from '../../runtime/client/remoteHostClient.ts'

const ALGORITHM = { name: 'ECDSA', namedCurve: 'P-256', hash: 'SHA-256' }

/**
 * Returns the host's public key after it has proved its ownership. Returns undefined for older hosts, if the
 * proof fails, and on pages over plain HTTP, which have no cryptography.
 */
export async function provenHostKey(
  client: RemoteHostClient,
  { identity, desktopId }: HostEnvironmentDescriptor,
): Promise<string | undefined> {
  if (!identity || !globalThis.crypto?.subtle) return undefined
  const challenge = crypto.randomUUID()
  const signature = await client.proveIdentity(challenge)
  try {
    const key = await crypto.subtle.importKey('spki', bytesOf(identity.key), ALGORITHM, false, ['verify'])
    const signed = new TextEncoder().encode(signedIdentity(desktopId, challenge))
    return (await crypto.subtle.verify(ALGORITHM, key, bytesOf(signature), signed)) ? identity.key : undefined
  } catch {
    return undefined // The host sent an invalid key or signature.
  }
}

const bytesOf = (base64: string) => Uint8Array.from(atob(base64), (letter) => letter.charCodeAt(0))
