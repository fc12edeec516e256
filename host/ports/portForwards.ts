import { randomUUID } from 'node:crypto'
import type { PortForward } from '../../renderer/contracts/records/hosts/forwardedPort.ts'
import type { Certificate } from '../access/certificate.ts'
import { HostError } from '../http/hostError.ts'
import type { Sessions } from '../http/sessions.ts'
import { createTickets } from '../http/tickets.ts'
import { createPasses, type Passes } from './forwardPasses.ts'
import { type ForwardServer, openForwardServer } from './forwardServer.ts'

const ENTRY_LIFETIME_MS = 10 * 60_000

type Forward = PortForward & {
  passes: Passes
  local: ForwardServer
  /**
   * The HTTPS server through which other devices reach the port. It starts when the first of them connects.
   */
  secure?: Promise<ForwardServer>
}

type Options = { sessions: Pick<Sessions, 'exists' | 'onRevoked'>; certificate: () => Promise<Certificate> }

export type PortForwards = {
  list(): PortForward[]
  /** Starts forwarding the port, unless it is forwarded already. */
  start(targetPort: number): Promise<PortForward>
  stop(id: string): Promise<void>
  /** Returns a path on the host that gives one browser access to the forwarded port. It works only once. */
  enterPath(id: string, sessionId: string): string
  /** Returns the header with which programs other than browsers connect to the forwarded port. */
  connectTicket(id: string, sessionId: string): string
  /**
   * Returns the address at which a browser can open the forwarded port. It contains `entry`, a single-use
   * ticket.
   */
  entryAddress(id: string, entry: string, from: { hostName: string; isSecure: boolean }): Promise<string>
  /** Closes the forwards to other devices. Programs on this machine can still connect. */
  closeToNetwork(): Promise<void>
  close(): Promise<void>
}

/**
 * Forwards ports of this machine, each through a server of its own. Their pages thus have another origin than
 * the client, and can't read its stored tokens.
 */
export function createPortForwards({ sessions, certificate }: Options): PortForwards {
  const forwards = new Map<string, Forward>()
  const starting = new Map<number, Promise<Forward>>()
  sessions.onRevoked((sessionId) => {
    for (const { passes } of forwards.values()) passes.revoke(sessionId)
  })

  function find(id: string): Forward {
    const forward = forwards.get(id)
    if (!forward) throw new HostError(404, 'forward_not_found', 'This port is no longer forwarded.')
    return forward
  }

  async function open(targetPort: number): Promise<Forward> {
    const id = randomUUID()
    const entries = createTickets<string>({ lifetimeMs: ENTRY_LIFETIME_MS, once: true })
    const passes = createPasses(id, entries, sessions)
    const local = await openForwardServer({ targetPort, passes })
    const forward = { id, targetPort, listenPort: local.port, passes, local }
    forwards.set(id, forward)
    return forward
  }

  async function closeSecure(forward: Forward): Promise<void> {
    const { secure } = forward
    delete forward.secure
    await secure?.then(
      (server) => server.close(),
      () => undefined,
    )
  }

  return {
    list: () => [...forwards.values()].map(describe),
    async start(targetPort) {
      const known = [...forwards.values()].find((forward) => forward.targetPort === targetPort)
      if (known) return describe(known)
      const opening = starting.get(targetPort) ?? open(targetPort).finally(() => starting.delete(targetPort))
      starting.set(targetPort, opening)
      return describe(await opening)
    },
    async stop(id) {
      const forward = find(id)
      forwards.delete(id)
      await Promise.all([forward.local.close(), closeSecure(forward)])
    },
    enterPath: (id, sessionId) => `/forward/${id}/${find(id).passes.issueEntry(sessionId)}`,
    connectTicket: (id, sessionId) => `Cookie: ${find(id).passes.issue(sessionId)}`,
    async entryAddress(id, entry, { hostName, isSecure }) {
      const forward = find(id)
      if (!isSecure) return forward.passes.entryUrl(`http://${hostName}:${forward.listenPort}`, entry)
      const { targetPort, passes } = forward
      const secure = (forward.secure ??= certificate().then((tls) =>
        openForwardServer({ targetPort, passes, tls }),
      ))
      const { port } = await secure.catch((error: unknown) => {
        // The HTTPS server for other devices couldn't be opened. Let the next device try again.
        if (forward.secure === secure) delete forward.secure
        throw error
      })
      return passes.entryUrl(`https://${hostName}:${port}`, entry)
    },
    async closeToNetwork() {
      await Promise.all([...forwards.values()].map(closeSecure))
    },
    async close() {
      await Promise.allSettled(starting.values())
      await Promise.all([...forwards.keys()].map((id) => this.stop(id)))
    },
  }
}

const describe = ({ id, targetPort, listenPort }: Forward): PortForward => ({ id, targetPort, listenPort })
