import type { ClientApp } from '@agentclientprotocol/sdk/unstable'
import type { AgentHandlers } from './agentHandlers.ts'
import { startAgentProcess, type AgentProcess } from './agentProcess.ts'

/**
 * An agent's process that several sessions can share. Updates and questions go
 * to the session that the agent names.
 */
export type AgentProgram = {
  /** Resolves after the first turn of any session. */
  readonly firstTurn: Promise<void>
  noteTurnEnd(): void
  /** Attaches another session to this process. `isOwner` transfers ownership to it. */
  join(handlers: AgentHandlers, options: { isOwner: boolean }): JoinedProgram
}

/** The process as seen by one session. Only its owner can stop it. */
export type JoinedProgram = AgentProcess & {
  program: AgentProgram
  /** Call when the agent has opened this session, so that its updates reach the session's handlers. */
  named(sessionId: string): void
  /** Call when the session failed to open. */
  leave(): void
}

type Handler = (context: { params: unknown }) => unknown
type Row = { kind: 'onNotification' | 'onRequest'; readers: unknown[]; handler: Handler }
type Table = ReadonlyMap<string, Row>
type Place = { table: Table; opened: Promise<void>; open(): void }

export async function startAgentProgram(
  options: Parameters<typeof startAgentProcess>[0],
): Promise<JoinedProgram> {
  const bySession = new Map<string, Place>()
  const opening = new Set<Place>()
  let owner = newPlace(options.handlers)
  let noteTurnEnd = () => {}
  const firstTurn = new Promise<void>((resolve) => (noteTurnEnd = resolve))

  function handle(method: string, context: { params: unknown }): unknown {
    const answer = ({ table }: Place) => table.get(method)?.handler(context)
    const { sessionId } = (context.params ?? {}) as { sessionId?: unknown }
    if (typeof sessionId !== 'string') return answer(owner)
    const known = bySession.get(sessionId)
    if (known) return answer(known)
    // An unknown session is that of a sub-agent, or one that is just being opened: its first updates may
    // arrive before the answer with its id. So wait until all new sessions are open.
    if (opening.size > 0) {
      const settled = Promise.all([...opening].map(({ opened }) => opened))
      return settled.then(() => answer(bySession.get(sessionId) ?? owner))
    }
    bySession.set(sessionId, owner)
    return answer(owner)
  }

  const process = await startAgentProcess({
    ...options,
    handlers(app) {
      for (const [method, { kind, readers }] of owner.table) {
        const register = app[kind].bind(app) as (...row: unknown[]) => unknown
        register(method, ...readers, (context: { params: unknown }) => handle(method, context))
      }
    },
  })

  const program: AgentProgram = {
    firstTurn,
    noteTurnEnd,
    join(handlers, { isOwner }) {
      const place = newPlace(handlers)
      opening.add(place)
      return joined(place, isOwner)
    },
  }

  function joined(place: Place, isOwner: boolean): JoinedProgram {
    const leave = () => {
      opening.delete(place)
      place.open()
    }
    return {
      ...process,
      program,
      named(sessionId) {
        bySession.set(sessionId, place)
        if (isOwner) owner = place
        leave()
      },
      leave,
      stop: async () => {
        if (owner === place) await process.stop()
      },
    }
  }

  return joined(owner, true)
}

function newPlace(handlers: AgentHandlers): Place {
  const table = new Map<string, Row>()
  const noteAs =
    (kind: Row['kind']) =>
    (method: string, ...rest: unknown[]) => {
      table.set(method, { kind, readers: rest.slice(0, -1), handler: rest.at(-1) as Handler })
      return app
    }
  const app = { onNotification: noteAs('onNotification'), onRequest: noteAs('onRequest') }
  handlers(app as unknown as ClientApp)
  let open = () => {}
  const opened = new Promise<void>((resolve) => (open = resolve))
  return { table, opened, open }
}
