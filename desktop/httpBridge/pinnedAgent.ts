import { Agent, type RequestOptions } from 'node:https'
import { isIP } from 'node:net'
import type { Duplex } from 'node:stream'
import { connect, type TLSSocket } from 'node:tls'

export class CertificateMismatchError extends Error {
  override name = 'CertificateMismatchError'
}

/**
 * Closes idle connections earlier than servers do. Otherwise, a request could use a connection that the
 * server is just closing.
 */
export const KEEP_ALIVE = { keepAlive: true, timeout: 4000 }
const HANDSHAKE_LIMIT_MS = 10_000

/**
 * Trusts only one certificate. A request gets its connection only after the check, so nothing is sent to
 * another server.
 */
export class PinnedAgent extends Agent {
  readonly #pin: string

  constructor(pin: string) {
    super(KEEP_ALIVE)
    this.#pin = plainDigits(pin)
  }

  override createConnection(
    { host, port }: RequestOptions,
    done?: (error: Error | null, socket: Duplex) => void,
  ): undefined {
    shakeHands(host ?? '', Number(port)).then(
      ({ socket, fingerprint }) => {
        if (fingerprint === this.#pin) return done?.(null, socket)
        socket.destroy()
        done?.(new CertificateMismatchError('The host showed another certificate.'), socket)
      },
      (error: Error) => done?.(error, undefined as never),
    )
  }
}

/** Returns the fingerprint of the certificate at an address, even if the certificate isn't trusted. */
export async function probeCertificate(address: string): Promise<string | null> {
  const url = URL.canParse(address) ? new URL(address) : undefined
  if (url?.protocol !== 'https:') return null
  const host = url.hostname.replace(/^\[|\]$/g, '')
  const met = await shakeHands(host, Number(url.port || 443)).catch(() => undefined)
  met?.socket.destroy()
  return met?.fingerprint || null
}

function shakeHands(host: string, port: number): Promise<{ socket: TLSSocket; fingerprint: string }> {
  return new Promise((resolve, reject) => {
    // Hosts sign their own certificates, so only the fingerprint is checked.
    const socket = connect({
      host,
      port,
      rejectUnauthorized: false,
      ...(!isIP(host) && { servername: host }),
    })
    const patience = setTimeout(
      () => socket.destroy(new Error('The handshake took too long.')),
      HANDSHAKE_LIMIT_MS,
    )
    socket.on('error', reject).once('close', () => clearTimeout(patience))
    socket.once('secureConnect', () => {
      clearTimeout(patience)
      resolve({ socket, fingerprint: plainDigits(socket.getPeerCertificate().fingerprint256 ?? '') })
    })
  })
}

const plainDigits = (fingerprint: string) => fingerprint.replaceAll(':', '').toLowerCase()
