import * as z from 'zod'
import type { DetectedPort } from '../../renderer/contracts/records/hosts/forwardedPort.ts'
import type { HostModule } from '../hostModule.ts'
import { HostError } from '../http/hostError.ts'
import { procedure } from '../http/procedure.ts'
import { get, post, RawAnswer } from '../http/route.ts'
import { canClose, closePort } from './closePort.ts'
import { createPortForwards } from './portForwards.ts'
import { createWebPorts, isLocal, type WebPort } from './webPorts.ts'

const ForwardSchema = z.object({ id: z.string().min(1) })
const TargetSchema = z.object({ targetPort: z.int().min(1).max(65_535) })

/** What listens on this machine: told to its desktop windows, and forwarded to the browsers of others. */
export function createPortsModule(): HostModule {
  const readWebPorts = createWebPorts()
  const forwards = createPortForwards()

  async function readPorts(): Promise<WebPort[]> {
    try {
      return await readWebPorts()
    } catch (cause) {
      throw new HostError(503, 'ports_unavailable', "This machine doesn't tell which ports are open.", {
        cause,
      })
    }
  }

  return {
    capabilities: { browserForward: { versions: [1] } },
    procedures: [
      procedure('listLocalPorts', async () => {
        const ports = await readPorts()
        return {
          ports: ports.map(({ isOwn, ...port }) => ({ ...port, canClose: canClose({ isOwn, ...port }) })),
        }
      }),
      procedure('closeLocalPort', (wanted) => closePort(wanted)),
    ],
    routes: [
      get('/api/ports', 'ports:forward', async () => ({
        detected: detectedPorts(await readPorts()),
        forwards: forwards.list(),
      })),
      post('/api/ports/forward', 'ports:forward', TargetSchema, async ({ body: { targetPort } }) => {
        const ports = await readPorts().catch(() => [])
        if (ports.some((port) => port.port === targetPort && port.pid === process.pid)) {
          throw new HostError(422, 'port_protected', "Quorvane's own ports can't be forwarded.")
        }
        const forward = await forwards.start(targetPort)
        const { id } = forward
        return { forward, enterPath: forwards.enterPath(id), connectTicket: forwards.connectTicket(id) }
      }),
      post('/api/ports/enter', 'ports:forward', ForwardSchema, ({ body: { id } }) => ({
        enterPath: forwards.enterPath(id),
      })),
      post('/api/ports/unforward', 'ports:forward', ForwardSchema, ({ body: { id } }) => forwards.stop(id)),
      get('/forward/:id/:entry', 'ticket', ({ params: { id, entry }, request }) => {
        const hostName = (request.headers.host ?? 'localhost').replace(/:\d+$/, '')
        const location = forwards.entryAddress(id, entry, hostName)
        const headers = { location, 'cache-control': 'no-store', 'referrer-policy': 'no-referrer' }
        return new RawAnswer('', headers, 303)
      }),
    ],
    close: () => forwards.close(),
  }
}

/** Each port once, though several processes or addresses may hold it. The host's own are of no use to anyone. */
function detectedPorts(ports: readonly WebPort[]): DetectedPort[] {
  const byPort = new Map<number, DetectedPort>()
  for (const port of ports) {
    if (!isLocal(port) || port.pid === process.pid) continue
    const known = byPort.get(port.port)
    byPort.set(port.port, {
      port: port.port,
      ...((port.url || known?.protocol) && { protocol: 'http' }),
      ...((known?.label ?? port.processName) && { label: known?.label ?? port.processName }),
    })
  }
  return [...byPort.values()]
}
