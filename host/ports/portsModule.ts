/*
 * Connects port listing, closing and forwarding to the host's procedures and HTTP routes. A client
 * first starts a forward, which gives it an entrance path if its browser can reach the forward,
 * and a ticket for other programs. Opening the path on the host redirects the browser to the
 * forward's own server. The forwards are shared by all sessions, while entrances and tickets are
 * issued per session. Notices about remote access close the forwards to other devices, and closing
 * the module stops them all.
 */
import { hostname } from 'node:os'
import type { IncomingMessage } from 'node:http'
import { TLSSocket } from 'node:tls'
import * as z from 'zod'
import type { DetectedPort } from '../../renderer/contracts/records/hosts/forwardedPort.ts'
import { HEADERS } from '../../renderer/contracts/wire/names.ts'
import { openCertificate } from '../access/certificate.ts'
import type { HostContext } from '../hostContext.ts'
import type { HostModule } from '../hostModule.ts'
import { HostError } from '../http/hostError.ts'
import { procedure } from '../http/procedure.ts'
import { hostNameOf, PROXY_HEADERS } from '../http/requestGuards.ts'
import { get, post, RawAnswer } from '../http/route.ts'
import { canClose, closePort } from './closePort.ts'
import { createPortForwards } from './portForwards.ts'
import { createWebPorts, isLocal, type WebPort } from './webPorts.ts'

const ForwardSchema = z.object({ id: z.string().min(1) })
const TargetSchema = z.object({ targetPort: z.int().min(1).max(65_535) })

/**
 * Lists the ports on which programs of this machine listen, and forwards them to browsers on other devices.
 */
export function createPortsModule({ dataDir, sessions, signals }: HostContext): HostModule {
  const readWebPorts = createWebPorts()
  // The certificate is passed as a function, so it is opened only when a first device needs a
  // forward over HTTPS.
  const forwards = createPortForwards({ sessions, certificate: () => openCertificate(dataDir) })
  const stopListening = signals.onWindowNotice(({ name, value }) => {
    if (name === 'onRemoteAccessPairingChanged' && isClosedToNetwork(value)) void forwards.closeToNetwork()
  })

  async function readPorts(): Promise<WebPort[]> {
    try {
      return await readWebPorts()
    } catch (cause) {
      throw new HostError(501, 'ports_unavailable', "The open ports of this machine can't be listed.", {
        cause,
      })
    }
  }

  return {
    capabilities: { browserForward: { versions: [1] } },
    procedures: [
      procedure('listLocalPorts', async () => {
        const ports = await readPorts()
        // `isOwn` serves to work out `canClose` and is left out of the answer.
        return {
          ports: ports.map(({ isOwn, ...port }) => ({ ...port, canClose: canClose({ isOwn, ...port }) })),
          machineName: hostname(),
        }
      }),
      procedure('closeLocalPort', (wanted) => closePort(wanted)),
    ],
    routes: [
      get('/api/ports', 'ports:forward', async () => ({
        detected: detectedPorts(await readPorts()),
        forwards: forwards.list(),
      })),
      post(
        '/api/ports/forward',
        'ports:forward',
        '64 KB',
        TargetSchema,
        async ({ body: { targetPort }, session, request }) => {
          // A failed listing counts as an empty one here, so ports can be forwarded even on a
          // machine where they can't be listed.
          const ports = await readPorts().catch(() => [])
          if (ports.some((port) => port.port === targetPort && port.pid === process.pid)) {
            throw new HostError(422, 'port_protected', "Quorvane's own ports can't be forwarded.")
          }
          // A port that is forwarded already keeps its forward, so two sessions asking for port
          // 3000 get the same id but different tickets.
          const forward = await forwards.start(targetPort)
          const { id } = forward
          return {
            forward,
            ...(canFollow(request) && { enterPath: forwards.enterPath(id, session.id) }),
            connectTicket: forwards.connectTicket(id, session.id),
          }
        },
      ),
      post(
        '/api/ports/enter',
        'ports:forward',
        '64 KB',
        ForwardSchema,
        ({ body: { id }, session, request }) => {
          // Checked before the id is looked up, so a client that can't follow gets 409 even for a
          // forward that has ended.
          if (canFollow(request)) return { enterPath: forwards.enterPath(id, session.id) }
          throw new HostError(
            409,
            'forward_browser_unavailable',
            'Forwarded ports open only if this host has its own address.',
          )
        },
      ),
      post('/api/ports/unforward', 'ports:forward', '64 KB', ForwardSchema, ({ body: { id } }) =>
        forwards.stop(id),
      ),
      get('/forward/:id/:entry', 'ticket', async ({ params: { id, entry }, request }) => {
        // The redirect keeps the host name that the browser used and changes only the port, and
        // the scheme follows the connection.
        const from = { hostName: hostNameOf(request), isSecure: isSecure(request) }
        const location = await forwards.entryAddress(id, entry, from)
        // The location contains a single-use ticket, so it must be neither cached nor passed on as
        // a referrer.
        const headers = { location, 'cache-control': 'no-store', 'referrer-policy': 'no-referrer' }
        return new RawAnswer('', headers, 303)
      }),
    ],
    async close() {
      // Comes first, so that no notice starts closing forwards while they are being stopped.
      stopListening()
      await forwards.close()
    },
  }
}

const isSecure = ({ socket }: IncomingMessage) => socket instanceof TLSSocket

/**
 * Whether the client can reach a forwarded port. Through a proxy or a tunnel, it only reaches the host's own
 * port.
 */
function canFollow(request: IncomingMessage): boolean {
  // A plain request to `localhost` passes, but not if it carries one of the forwarding headers; a
  // TLS connection passes either way. Node lower-cases the names in `request.headers`, so the
  // names looked up must be lower case too.
  const isNear = ['127.0.0.1', 'localhost', '[::1]'].includes(hostNameOf(request).toLowerCase())
  const isHandedOn = [...PROXY_HEADERS, HEADERS.throughParent].some((name) => name in request.headers)
  return isSecure(request) || (isNear && !isHandedOn)
}

function isClosedToNetwork(access: unknown): boolean {
  // While remote access is starting, its addresses may still be absent, which must not count as
  // closed. A null value has no addresses and does count as closed.
  const { status, lanHttpBaseUrl, tailnetHttpBaseUrl } = (access ?? {}) as Record<string, unknown>
  return status !== 'starting' && !lanHttpBaseUrl && !tailnetHttpBaseUrl
}

/** Lists each port once, even if several processes or addresses use it. Leaves out the host's own. */
function detectedPorts(ports: readonly WebPort[]): DetectedPort[] {
  const byPort = new Map<number, DetectedPort>()
  for (const port of ports) {
    if (!isLocal(port) || port.pid === process.pid) continue
    // Entries for the same port are merged: the first process name stays as the label, and one
    // entry with a web address is enough to mark the port as `http`. If `node` without an address
    // is followed by `ruby` with one, the result is labelled `node` with protocol `http`.
    const known = byPort.get(port.port)
    byPort.set(port.port, {
      port: port.port,
      ...((port.url || known?.protocol) && { protocol: 'http' }),
      ...((known?.label ?? port.processName) && { label: known?.label ?? port.processName }),
    })
  }
  return [...byPort.values()]
}
