import { spawn, type ChildProcess } from 'node:child_process'
import { Readable, Writable } from 'node:stream'
import {
  client,
  methods,
  ndJsonStream,
  PROTOCOL_VERSION,
  type ClientCapabilities,
  type ClientConnection,
  type ClientContext,
  type InitializeResponse,
} from '@agentclientprotocol/sdk'
import { endGroup, endWithHost, OWN_GROUP, signalGroup } from '../processGroup.ts'
import { userEnvironment } from '../terminals/userEnvironment.ts'
import type { AgentDefinition } from './agentTable.ts'
import type { AgentHandlers } from './agentHandlers.ts'

/** A running agent. One serves one conversation, so that a crash takes down no other. */
export type AgentProcess = {
  agent: ClientContext
  about: InitializeResponse
  /** Resolves when the process is gone, with its exit code. */
  exited: Promise<number | null>
  /** The end of what it wrote to its log, to tell why it failed. Shown to the user, never logged. */
  lastWords(): string
  stop(): Promise<void>
}

type Options = {
  definition: AgentDefinition
  cwd: string
  handlers: AgentHandlers
  capabilities: ClientCapabilities
  appVersion: string
  /** Ends the agent at any time, also while it starts. */
  signal?: AbortSignal
}

const START_LIMIT_MS = 60_000
const SAVING_MS = 200
const POLITE_EXIT_MS = 3000
const KEPT_LOG_LENGTH = 4000

export class AgentStartError extends Error {
  override name = 'AgentStartError'
}

export async function startAgentProcess(options: Options): Promise<AgentProcess> {
  const { definition, cwd, signal } = options
  signal?.throwIfAborted()
  const child = spawn(definition.command, definition.args, {
    cwd,
    env: { ...userEnvironment(), ...definition.env },
    stdio: ['pipe', 'pipe', 'pipe'],
    ...OWN_GROUP,
  })
  endWithHost(child)
  let log = ''
  child.stderr.setEncoding('utf8').on('data', (text: string) => (log = (log + text).slice(-KEPT_LOG_LENGTH)))
  // Writing to an agent that just ended fails; its exit tells the rest.
  child.stdin.on('error', () => undefined)
  let spawnError: Error | undefined
  const exited = new Promise<number | null>((resolve) => {
    child.once('exit', (code) => {
      endGroup(child)
      resolve(code)
    })
    child.once('error', (error) => {
      spawnError = error
      resolve(null)
    })
  })
  const connection = connect(child, options.handlers)
  const lastWords = () => log.trim()
  const stop = () => stopProcess(child, connection, exited)
  signal?.addEventListener('abort', () => void stop(), { once: true })
  try {
    const about = await Promise.race([
      connection.agent.request(methods.agent.initialize, {
        protocolVersion: PROTOCOL_VERSION,
        clientCapabilities: options.capabilities,
        clientInfo: { name: 'quorvane', title: 'Quorvane', version: options.appVersion },
      }),
      exited.then((code) => {
        throw new AgentStartError(
          spawnError
            ? `${definition.label} could not be started: ${spawnError.message}`
            : [`${definition.label} ended at once (exit code ${code}).`, lastWords()]
                .filter(Boolean)
                .join('\n'),
        )
      }),
      timeLimit(START_LIMIT_MS, `${definition.label} did not answer within a minute.`),
    ])
    return { agent: connection.agent, about, exited, lastWords, stop }
  } catch (error) {
    await stop()
    throw error
  }
}

function connect(child: ChildProcess, handlers: AgentHandlers): ClientConnection {
  const stream = ndJsonStream(
    Writable.toWeb(child.stdin!) as WritableStream<Uint8Array>,
    Readable.toWeb(child.stdout!) as unknown as ReadableStream<Uint8Array>,
  )
  const app = client({ name: 'quorvane' })
  handlers(app)
  return app.connect(stream)
}

/** Closes its input first: agents save their session then. What does not leave is ended with all it started. */
async function stopProcess(child: ChildProcess, connection: ClientConnection, exited: Promise<unknown>) {
  connection.close()
  child.stdin?.end()
  if (child.pid === undefined) return
  const leaves = (limit: number) =>
    Promise.race([
      exited.then(() => true),
      new Promise<false>((resolve) => setTimeout(resolve, limit, false).unref()),
    ])
  if (await leaves(SAVING_MS)) return
  signalGroup(child, 'SIGTERM')
  if (await leaves(POLITE_EXIT_MS)) return
  endGroup(child)
  await exited
}

function timeLimit(milliseconds: number, message: string): Promise<never> {
  return new Promise((_resolve, reject) => {
    setTimeout(() => reject(new AgentStartError(message)), milliseconds).unref()
  })
}
