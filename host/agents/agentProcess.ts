import type { ChildProcess } from 'node:child_process'
import { Readable, Writable } from 'node:stream'
import { setTimeout as wait } from 'node:timers/promises'
import { stripVTControlCharacters } from 'node:util'
import {
  client,
  methods,
  ndJsonStream,
  PROTOCOL_VERSION,
  type AnyMessage,
  type ClientCapabilities,
  type ClientConnection,
  type ClientContext,
  type InitializeResponse,
} from '@agentclientprotocol/sdk/unstable'
import { checkFolder, requireReachableFolder } from '../files/silentFolders.ts'
import { endGroup, endWithHost, groupEnds, OWN_GROUP, signalGroup } from '../processGroup.ts'
import { proxyBypassVariables } from '../proxy/proxyFor.ts'
import { noteRunning } from '../runningPrograms.ts'
import { spawnProgram } from '../spawnProgram.ts'
import { userEnvironment } from '../terminals/userEnvironment.ts'
import type { Place } from '../trust/trustedPlace.ts'
import type { AgentHandlers } from './agentHandlers.ts'
import type { AgentDefinition } from './agentTable.ts'
import { prepareHome } from './setup/homeFolder.ts'
import { endLostCommands } from './lostCommands.ts'
import { PORT_ACCESS } from './openCodePort.ts'

/** A running agent. Each conversation gets its own process, so that a crash doesn't affect others. */
export type AgentProcess = {
  agent: ClientContext
  about: InitializeResponse
  /**
   * Resolves when the agent has ended, with its exit code. Null if there is none, because the agent was
   * killed, couldn't be started or only closed the connection.
   */
  exited: Promise<number | null>
  /**
   * Returns why a call has failed. If the agent has ended, the call's own error doesn't say so. Show the
   * result to the user, but never log it, because the agent's output may contain secrets.
   */
  explain(error: unknown): Promise<unknown>
  stop(): Promise<void>
}

type Options = {
  definition: AgentDefinition
  /** Many agents run hooks and MCP servers of this folder as soon as they start. */
  cwd: Place
  handlers: AgentHandlers
  capabilities: ClientCapabilities
  appVersion: string
  /** Aborting this ends the agent, even while it starts. */
  signal?: AbortSignal
  /**
   * Set if the agent speaks the protocol of Codex's app server, which has other methods than ACP, but begins in
   * almost the same way.
   */
  isAppServer?: true
}

const START_LIMIT_MS = 60_000
const SAVING_MS = 1000
const POLITE_EXIT_MS = 3000
/**
 * An agent's exit and its last output may arrive in either order. After the first of them, the host waits
 * this long for the other.
 */
const LAST_WORDS_MS = 300
const KEPT_LOG_LENGTH = 4000

class AgentGoneError extends Error {
  override name = 'AgentGoneError'
}

/**
 * Thrown when the agent has lost the conversation, and the host has ended its program for that reason. The
 * program's output doesn't explain this.
 */
export class ConversationLostError extends Error {
  override name = 'ConversationLostError'
}

export async function startAgentProcess(options: Options): Promise<AgentProcess> {
  const { definition, cwd, signal } = options
  await requireReachableFolder(cwd)
  signal?.throwIfAborted()
  prepareHome(definition)
  const env = {
    ...userEnvironment(),
    ...definition.env,
    ...definition.secretEnv,
    ...(definition.asksOnPort && PORT_ACCESS),
  }
  const child = spawnProgram(definition.command, definition.args, {
    cwd,
    env: { ...env, ...proxyBypassVariables(env) },
    stdio: ['pipe', 'pipe', 'pipe'],
    ...OWN_GROUP,
  })
  endWithHost(child)
  const forget = noteRunning(definition.command)
  child.once('exit', forget).once('error', forget)
  let log = ''
  child.stderr.setEncoding('utf8').on('data', (text: string) => (log = (log + text).slice(-KEPT_LOG_LENGTH)))
  const logged = new Promise((resolve) => child.stderr.once('close', resolve))
  // Ignore this error: writing fails if the agent has just ended, and its exit is handled separately.
  child.stdin.on('error', () => undefined)
  let spawnError: Error | undefined
  let endedBy: NodeJS.Signals | null = null
  const ended = new Promise<number | null>((resolve) => {
    child.once('exit', (code, signal) => {
      // If the host has ended the agent itself, the exit signal says nothing about a crash.
      endedBy = stopped ? null : signal
      resolve(code)
    })
    child.once('error', (error) => {
      spawnError = error
      resolve(null)
    })
  })
  const connection = connect(child, options)
  endLostCommands(child)
  const silenced = connection.closed.then(() => wait(LAST_WORDS_MS, null))
  const exited = Promise.race([ended, silenced])
  let stopped: Promise<void> | undefined
  const stop = () => (stopped ??= stopProcess(child, connection))
  // An agent that dies may leave servers and the like behind, so stop its whole process group, but only after
  // its last output has arrived.
  ended
    .then(() => Promise.race([connection.closed, wait(LAST_WORDS_MS)]))
    .then(stop, stop)
    .catch(() => undefined)
  silenced.then(stop, stop).catch(() => undefined)
  signal?.addEventListener('abort', () => void stop(), { once: true })

  async function explain(error: unknown): Promise<unknown> {
    if (error instanceof ConversationLostError) return error
    const code = await Promise.race([exited, wait(2 * LAST_WORDS_MS, 'running' as const)])
    if (code === 'running') return error
    await Promise.race([logged, wait(LAST_WORDS_MS)])
    if ((await checkFolder(cwd)) === 'missing')
      return new AgentGoneError(`The folder ${cwd} no longer exists.`)
    if (spawnError)
      return new AgentGoneError(`${definition.label} could not be started: ${spawnError.message}`)
    // If the agent was killed, its earlier output doesn't say why.
    if (endedBy === 'SIGKILL')
      return new AgentGoneError(
        `${definition.label} was killed by the system. It may have run out of memory.`,
      )
    // Some agents colour their log even without a terminal.
    const said = stripVTControlCharacters(log).trim()
    const node = nodeThatIsTooOld(said)
    if (node)
      return new AgentGoneError(
        `${definition.label} needs a newer Node.js than ${node}. Install one, then start Quorvane again.`,
      )
    const how = endedBy ?? (code === null ? undefined : `exit code ${code}`)
    const what = how === undefined ? 'stopped answering' : `ended unexpectedly (${how})`
    return new AgentGoneError([`${definition.label} ${what}.`, said].filter(Boolean).join('\n'))
  }

  try {
    const about = await Promise.race([
      connection.agent.request(methods.agent.initialize, {
        protocolVersion: PROTOCOL_VERSION,
        clientCapabilities: options.capabilities,
        clientInfo: { name: 'quorvane', title: 'Quorvane', version: options.appVersion },
        ...(options.isAppServer && { capabilities: { experimentalApi: true } }),
      }),
      timeLimit(START_LIMIT_MS, `${definition.label} did not answer within a minute.`),
    ])
    if (about.protocolVersion > PROTOCOL_VERSION) {
      throw new AgentGoneError(`${definition.label} uses a newer protocol than Quorvane. Update Quorvane.`)
    }
    return { agent: connection.agent, about, exited, explain, stop }
  } catch (error) {
    const reason = await explain(error)
    await stop()
    throw reason
  }
}

/**
 * Returns the version of Node.js if the agent's log shows that this version is too old for the agent. Many
 * packages don't say which version they need.
 */
function nodeThatIsTooOld(log: string): string | undefined {
  const lacks = /requested module 'node:\S+' does not provide an export|No such built-in module: node:/.test(
    log,
  )
  return lacks ? /^Node\.js (v\S+)$/m.exec(log)?.[1] : undefined
}

function connect(child: ChildProcess, { handlers, isAppServer }: Options): ClientConnection {
  const stream = ndJsonStream(
    Writable.toWeb(child.stdin!) as WritableStream<Uint8Array>,
    Readable.toWeb(child.stdout!) as unknown as ReadableStream<Uint8Array>,
  )
  const app = client({ name: 'quorvane' })
  handlers(app)
  return app.connect(
    isAppServer ? { ...stream, readable: stream.readable.pipeThrough(withVersion()) } : stream,
  )
}

/** Adds the version of JSON-RPC to each message, because Codex's app server leaves it out. */
const withVersion = () =>
  new TransformStream<AnyMessage, AnyMessage>({
    transform: (message, output) => output.enqueue({ ...message, jsonrpc: '2.0' }),
  })

/**
 * Ends an agent. Closes its input first, so that the agent saves its session and ends its commands, which
 * don't end with the agent's process, because they run in process groups of their own. If the agent doesn't
 * exit by itself, ends its whole process group.
 */
async function stopProcess(child: ChildProcess, connection: ClientConnection): Promise<void> {
  connection.close()
  child.stdin?.end()
  if (!(await groupEnds(child, SAVING_MS))) {
    signalGroup(child, 'SIGTERM')
    await groupEnds(child, POLITE_EXIT_MS)
  }
  endGroup(child)
}

function timeLimit(milliseconds: number, message: string): Promise<never> {
  return new Promise((_resolve, reject) => {
    setTimeout(() => reject(new AgentGoneError(message)), milliseconds).unref()
  })
}
