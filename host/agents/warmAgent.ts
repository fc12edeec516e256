import { ignoreFailure } from '../../renderer/contracts/helpers/ignoreFailure.ts'
import {
  startAgentSession,
  type AgentSession,
  type SessionListener,
  type SessionStart,
} from './agentSession.ts'
import { lendProgram } from './lentPrograms.ts'

export type WarmStart = Pick<
  SessionStart,
  'definition' | 'cwd' | 'mcpServers' | 'userMcpServers' | 'instructions' | 'appVersion'
>

/** At most one agent that was started ahead, so that the first answer of a new thread doesn't wait for its start. */
export type WarmAgent = {
  /**
   * Takes the place of the one before, unless that is the same. Its failure is told by the thread that tries next. `onOptions`:
   * it tells what it offers here, while nobody has taken it.
   */
  prepare(start: WarmStart, onOptions?: (session: AgentSession) => void): void
  /** Whether `start` would answer the waiting agent. */
  fits(start: SessionStart): boolean
  /** Like `startAgentSession`, and answers the waiting agent when that is just what would be started. */
  start(start: SessionStart): Promise<AgentSession>
  close(): Promise<void>
}

type Waiting = {
  start: WarmStart
  session: Promise<AgentSession>
  ending: AbortController
  expiry: NodeJS.Timeout
  handOver(listener: SessionListener): void
}

/** An agent holds hundreds of megabytes, and what it read about the project at its start grows old. */
const WAITING_LIMIT_MS = 5 * 60_000

export function createWarmAgent(startSession = startAgentSession): WarmAgent {
  let waiting: Waiting | undefined

  function launch(start: SessionStart): Promise<AgentSession> {
    const session = startSession(start)
    lendProgram(start.definition, session)
    return session
  }

  function release(): Waiting | undefined {
    const released = waiting
    waiting = undefined
    clearTimeout(released?.expiry)
    return released
  }

  async function close(): Promise<void> {
    const released = release()
    released?.ending.abort()
    await (await released?.session.catch(() => undefined))?.close()
  }

  const fits = (start: SessionStart) =>
    start.resume === undefined && waiting !== undefined && keyOf(waiting.start) === keyOf(start)

  /** The user has chosen otherwise since. What only a session is told, another one in the same process can be told. */
  async function replaceSession(earlier: Promise<AgentSession>, start: SessionStart): Promise<AgentSession> {
    const session = await earlier
    const next = await startSession({ ...start, within: { session, replaces: true } })
    ignoreFailure(session.close())
    return next
  }

  return {
    fits,
    prepare(start, onOptions) {
      if (waiting && keyOf(waiting.start) === keyOf(start)) return void waiting.expiry.refresh()
      const tellOptions = () => ignoreFailure(session.then((ready) => onOptions?.(ready)))
      const { listener, handOver } = createHeldListener(tellOptions)
      const earlier = waiting && canChangeTo(waiting.start, start) ? release() : undefined
      if (!earlier) ignoreFailure(close())
      const ending = earlier?.ending ?? new AbortController()
      const held = { ...start, listener, signal: ending.signal }
      const session = earlier ? replaceSession(earlier.session, held) : launch(held)
      const expiry = setTimeout(() => ignoreFailure(close()), WAITING_LIMIT_MS).unref()
      waiting = { start, session, ending, expiry, handOver }
      const forget = () => waiting?.session === session && release()
      const end = () => {
        forget()
        ending.abort()
      }
      session.then(({ exited }) => exited).then(forget, end)
    },
    async start(start) {
      const isFitting = fits(start)
      const isUsable =
        waiting !== undefined && start.resume === undefined && canChangeTo(waiting.start, start)
      const taken = isFitting || isUsable ? release() : undefined
      if (!taken) return launch(start)
      start.signal?.addEventListener('abort', () => taken.ending.abort(), { once: true })
      if (isFitting) taken.handOver(start.listener)
      const session = isFitting
        ? await taken.session
        : await replaceSession(taken.session, start).catch(() => undefined)
      if (session && session.signIn !== 'missing') return session
      // The user may have signed in since it looked.
      taken.ending.abort()
      start.signal?.throwIfAborted()
      return launch(start)
    },
    close,
  }
}

const keyOf = (start: WarmStart) => {
  const { definition, mcpServers, userMcpServers, instructions } = start
  return JSON.stringify([
    processKeyOf(start),
    definition.sessionMeta,
    mcpServers,
    userMcpServers?.key,
    instructions,
  ])
}

/** What a process is given with its start, and keeps. */
const processKeyOf = ({ definition, cwd, userMcpServers }: WarmStart) =>
  JSON.stringify([
    { ...definition, sessionMeta: undefined },
    cwd,
    definition.loadsMcpModule && userMcpServers?.key,
    definition.prefersOwnServers && userMcpServers?.names,
  ])

/** Some agents share the servers of a folder among its sessions: one that was taken away would still be there. */
function canChangeTo(waiting: WarmStart, start: WarmStart): boolean {
  const names = serverNames(start)
  return (
    processKeyOf(waiting) === processKeyOf(start) &&
    serverNames(waiting).every((name) => names.includes(name))
  )
}

const serverNames = ({ mcpServers, userMcpServers }: WarmStart) => [
  ...mcpServers.map(({ name }) => name),
  ...(userMcpServers?.names ?? []),
]

/** All but what only an earlier session tells, so that none is forgotten. */
type HeldListener = Required<Omit<SessionListener, 'onReplay'>>

/** Keeps what an agent says and asks until it has a thread. */
function createHeldListener(onOptions: () => void): Pick<Waiting, 'handOver'> & { listener: HeldListener } {
  let owner: SessionListener | undefined
  const held: ((owner: SessionListener) => void)[] = []
  const tell = (call: (owner: SessionListener) => void) => (owner ? call(owner) : void held.push(call))
  return {
    listener: {
      onUpdate: (...told) => tell((to) => to.onUpdate(...told)),
      onOptionsChanged: () => (owner ? owner.onOptionsChanged() : onOptions()),
      onCommandOutput: (...told) => tell((to) => to.onCommandOutput(...told)),
      onQuota: (quota) => tell((to) => to.onQuota?.(quota)),
      onRetry: (message) => tell((to) => to.onRetry?.(message)),
      onOwnFailure: (message) => tell((to) => to.onOwnFailure?.(message)),
      onWithheld: (texts) => tell((to) => to.onWithheld?.(texts)),
      onSpentLate: () => tell((to) => to.onSpentLate?.()),
      onBackgroundTasks: (tasks) => tell((to) => to.onBackgroundTasks?.(tasks)),
      onPermission: (...asked) => new Promise((resolve) => tell((to) => resolve(to.onPermission(...asked)))),
      onElicitation: (...asked) =>
        new Promise((resolve) => tell((to) => resolve(to.onElicitation(...asked)))),
    },
    handOver(listener) {
      owner = listener
      for (const call of held.splice(0)) call(listener)
    },
  }
}
