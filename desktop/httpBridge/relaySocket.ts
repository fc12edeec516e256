import { once } from 'node:events'
import { WebSocket } from 'ws'
import * as z from 'zod'
import { nonEmpty } from '../../renderer/contracts/kit.ts'
import type { HostSocketRelay } from '../../renderer/contracts/shell/nativeHost.ts'
import type { LinkServer } from '../link/listenForLinks.ts'
import { PinnedAgent } from './pinnedAgent.ts'

const PATIENCE_MS = 10_000

export const RelayRequestSchema = z.object({ url: z.url({ protocol: /^wss$/ }), certFingerprint: nonEmpty })

/**
 * Connects a page to a host that signs its own certificate. Browsers don't accept such certificates, so the
 * page connects to the desktop shell, which passes on all messages. The returned secret is only valid for one
 * connection.
 */
export async function relaySocket(
  links: LinkServer,
  { url, certFingerprint }: z.infer<typeof RelayRequestSchema>,
): Promise<HostSocketRelay> {
  const remote = new WebSocket(url, {
    agent: new PinnedAgent(certFingerprint),
    handshakeTimeout: PATIENCE_MS,
  })
  await once(remote, 'open')
  remote.on('error', () => remote.terminate())
  remote.pause()
  const { secret, revoke } = links.admit((local) => {
    revoke()
    clearTimeout(unused)
    handOn(remote, local)
    handOn(local, remote)
    remote.resume()
  })
  const unused = setTimeout(() => {
    revoke()
    remote.terminate()
  }, PATIENCE_MS)
  return { address: links.address, secret }
}

function handOn(from: WebSocket, to: WebSocket): void {
  from.on('message', (data: Buffer, binary) => to.send(data, { binary }))
  from.once('close', (code, reason) => {
    // Pages react to close code 1008, which says that their session has expired, so pass it on. Some other
    // codes, such as the one for a lost connection, can't be sent.
    if (code === 1000 || code === 1008 || code >= 3000) to.close(code, reason)
    else to.terminate()
  })
}
