import { ignoreFailure } from '../../renderer/contracts/helpers/ignoreFailure.ts'
import {
  startAgentSession,
  type AgentSession,
  type SessionListener,
  type SessionStart,
} from './agentSession.ts'

export type WarmStart = Pick<
  SessionStart,
  'definition' | 'cwd' | 'mcpServers' | 'userMcpServers' | 'instructions' | 'appVersion'
>

/** At most one agent that was started ahead, so that the first answer of a new thread doesn't wait for its start. */
export type WarmAgent = {
  /** Takes the place of the one before, unless that is the same. Its failure is told by the thread that tries next. */
  prepare(start: WarmStart): void
  /** Whether `start` would answer the waiting agent. */
  fits(start: SessionStart): boolean
  /** Like `startAgentSession`, and answers the waiting agent when that is just what would be started. */
  start(start: SessionStart): Promise<AgentSession>
  close(): Promise<void>
}

type Waiting = {
  key: string
  session: Promise<AgentSession>
  ending: AbortController
  expiry: NodeJS.Timeout
  handOver(listener: SessionListener): void
}

/** An agent holds hundreds of megabytes, and what it read about the project at its start grows old. */
const WAITING_LIMIT_MS = 5 * 60_000

export function createWarmAgent(startSession = startAgentSession): WarmAgent {
  let waiting: Waiting | undefined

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

  const fits = (start: SessionStart) => start.resume === undefined && waiting?.key === keyOf(start)

  return {
    fits,
    prepare(start) {
      const key = keyOf(start)
      if (waiting?.key === key) return void waiting.expiry.refresh()
      ignoreFailure(close())
      const ending = new AbortController()
      const { listener, handOver } = createHeldListener()
      const session = startSession({ ...start, listener, signal: ending.signal })
      const expiry = setTimeout(() => ignoreFailure(close()), WAITING_LIMIT_MS).unref()
      waiting = { key, session, ending, expiry, handOver }
      const forget = () => waiting?.session === session && release()
      session.then(({ exited }) => exited).then(forget, forget)
    },
    async start(start) {
      const taken = fits(start) ? release() : undefined
      if (!taken) return startSession(start)
      start.signal?.addEventListener('abort', () => taken.ending.abort(), { once: true })
      taken.handOver(start.listener)
      const session = await taken.session
      if (session.signIn !== 'missing') return session
      // The user may have signed in since it looked.
      ignoreFailure(session.close())
      return startSession(start)
    },
    close,
  }
}

const keyOf = ({ definition, cwd, mcpServers, userMcpServers, instructions }: WarmStart) =>
  JSON.stringify([definition, cwd, mcpServers, userMcpServers?.key, instructions])

/** Keeps what an agent says and asks until it has a thread. */
function createHeldListener(): Pick<Waiting, 'handOver'> & { listener: SessionListener } {
  let owner: SessionListener | undefined
  const held: ((owner: SessionListener) => void)[] = []
  const tell = (call: (owner: SessionListener) => void) => (owner ? call(owner) : void held.push(call))
  return {
    listener: {
      onUpdate: (...told) => tell((to) => to.onUpdate(...told)),
      onOptionsChanged: () => owner?.onOptionsChanged(),
      onCommandOutput: (...told) => tell((to) => to.onCommandOutput(...told)),
      onQuota: (quota) => tell((to) => to.onQuota?.(quota)),
      onRetry: (message) => tell((to) => to.onRetry?.(message)),
      onBackgroundTasks: (tasks) => tell((to) => to.onBackgroundTasks?.(tasks)),
      onPermission: (request) => new Promise((resolve) => tell((to) => resolve(to.onPermission(request)))),
      onElicitation: (request) => new Promise((resolve) => tell((to) => resolve(to.onElicitation(request)))),
    },
    handOver(listener) {
      owner = listener
      for (const call of held.splice(0)) call(listener)
    },
  }
}
