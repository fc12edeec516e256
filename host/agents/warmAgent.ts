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

/**
 * Holds at most one agent that was started in advance, so that the first answer of a new
 * thread doesn't have to wait for the start.
 */
export type WarmAgent = {
  /**
   * Starts an agent in advance, which then waits for a thread. It replaces an agent that is already waiting,
   * unless both are the same. Errors aren't reported, because the next thread will get them as well. Until a
   * thread uses the agent, `onOptions` is called whenever the agent reports which models and settings it
   * offers.
   */
  prepare(start: WarmStart, onOptions?: (session: AgentSession) => void): void
  /** Whether the agent that was started in advance is the one that `start` needs. */
  fits(start: SessionStart): boolean
  /**
   * Like `startAgentSession`, but uses the agent that was started in advance if it fits, or at least its
   * process if possible.
   */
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

/**
 * How long an agent that was started in advance may wait for a thread. It needs hundreds of megabytes, and
 * what it has read about the project becomes stale.
 */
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

  /**
   * Opens another session in the same process, after the user has changed
   * settings that only affect the session.
   */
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
      // The agent isn't signed in, or couldn't open another session. The user may have signed in since it was
      // started, so start a new one.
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

/** Identifies everything that a process gets at its start and can't change later. */
const processKeyOf = ({ definition, cwd, userMcpServers }: WarmStart) =>
  JSON.stringify([
    { ...definition, sessionMeta: undefined },
    cwd,
    definition.loadsMcpModule && userMcpServers?.key,
    definition.prefersOwnServers && userMcpServers?.names,
  ])

/**
 * Whether `start` can use the process of an agent that was started in advance. Some agents share MCP servers
 * among all sessions of a folder. The new session would then also get the waiting agent's servers, so `start`
 * must include all of them.
 */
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

/**
 * Handles what an agent that was started in advance reports before a thread uses it. Every callback is
 * required, so that the compiler reports a missing one. `onReplay` is left out, because only resumed sessions
 * use it.
 */
type HeldListener = Required<Omit<SessionListener, 'onReplay'>>

/** Keeps the updates and questions of an agent that was started in advance, until a thread uses the agent. */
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
