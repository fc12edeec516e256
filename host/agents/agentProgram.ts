import type { ClientApp } from '@agentclientprotocol/sdk/unstable'
import type { AgentHandlers } from './agentHandlers.ts'
import { startAgentProcess, type AgentProcess } from './agentProcess.ts'

/** A process with room for more than one session. What the agent reports and asks reaches the session that it names. */
export type AgentProgram = {
  /** Ends with the first turn of any session. */
  readonly firstTurn: Promise<void>
  noteTurnEnd(): void
  /** For one more session. With `isOwner` it takes the process over from the one that had it. */
  join(handlers: AgentHandlers, options: { isOwner: boolean }): JoinedProgram
}

/** The process as one session has it. Only that of its owner stops it. */
export type JoinedProgram = AgentProcess & {
  program: AgentProgram
  /** The agent has opened the session that these handlers are for. */
  named(sessionId: string): void
  /** It won't be opened. */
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
    // Sessions of sub-agents. While another one opens, its first words may come before its name.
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
