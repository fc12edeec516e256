import type { ChildProcess } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import type {
  CreateTerminalRequest,
  TerminalExitStatus,
  TerminalOutputResponse,
} from '@agentclientprotocol/sdk/unstable'
import { notFound } from '../http/hostError.ts'
import { endGroup, endWithHost, OWN_GROUP, signalGroup } from '../processGroup.ts'
import { spawnProgram } from '../spawnProgram.ts'
import { OutputTail } from './outputTail.ts'
import { userEnvironment } from './userEnvironment.ts'

type Options = {
  /** The folder for commands that don't specify one. */
  cwd: string
  /** Called with each piece of new output. */
  onOutput?: (terminalId: string, text: string) => void
}

type Command = {
  process: ChildProcess
  output: OutputTail
  byteLimit: number
  exitStatus: TerminalExitStatus | undefined
  exited: Promise<TerminalExitStatus>
}

const USUAL_BYTE_LIMIT = 1024 * 1024
/**
 * How long to wait for more output after a command has ended. Its background processes may keep the output
 * open forever.
 */
const LAST_OUTPUT_MS = 200

/**
 * Commands that an agent asks the host to run (`terminal/create` and related ACP methods). They run without a
 * pseudo-terminal, so that programs omit colours and progress bars, which agents can't read.
 */
export class AgentCommands {
  readonly #options: Options
  readonly #commands = new Map<string, Command>()

  constructor(options: Options) {
    this.#options = options
  }

  create(request: Omit<CreateTerminalRequest, 'sessionId'>): { terminalId: string } {
    const { command, args = [], env = [], cwd, outputByteLimit } = request
    const given = Object.fromEntries(env.map(({ name, value }) => [name, value]))
    const options = {
      cwd: cwd ?? this.#options.cwd,
      env: { ...userEnvironment(), ...given },
      // Some agents send the whole command line as `command`, without arguments. Let a shell split it.
      shell: args.length === 0,
      ...OWN_GROUP,
    }
    const child = spawnProgram(command, args, { ...options, stdio: ['ignore', 'pipe', 'pipe'] })
    endWithHost(child)
    const terminalId = randomUUID()
    const byteLimit = outputByteLimit ?? USUAL_BYTE_LIMIT
    const output = new OutputTail(byteLimit)
    const append = (text: string) => {
      output.append(text)
      this.#options.onOutput?.(terminalId, text)
    }
    child.stdout.setEncoding('utf8').on('data', append)
    child.stderr.setEncoding('utf8').on('data', append)

    const exited = new Promise<TerminalExitStatus>((resolve) => {
      const finish = (exitStatus: TerminalExitStatus) => {
        started.exitStatus ??= exitStatus
        resolve(started.exitStatus)
      }
      child.once('close', (exitCode, signal) => finish({ exitCode, signal }))
      child.once('exit', (exitCode, signal) => {
        // If the host was busy, the command's last output may still be unread when the timer ends, because
        // Node runs timers first. `setImmediate` lets it read the output before finishing.
        setTimeout(() => setImmediate(finish, { exitCode, signal }), LAST_OUTPUT_MS)
      })
      child.once('error', (error) => {
        append(`${error.message}\n`)
        finish({ exitCode: 127, signal: null })
      })
    })
    const started: Command = { process: child, output, byteLimit, exitStatus: undefined, exited }
    this.#commands.set(terminalId, started)
    return { terminalId }
  }

  output(terminalId: string): TerminalOutputResponse {
    const { output, byteLimit, exitStatus } = this.#get(terminalId)
    const bytes = Buffer.from(output.read(0))
    const text = lastBytes(bytes, byteLimit)
    return {
      output: text,
      truncated: output.start > 0 || bytes.length > byteLimit,
      exitStatus: exitStatus ?? null,
    }
  }

  waitForExit(terminalId: string): Promise<TerminalExitStatus> {
    return this.#get(terminalId).exited
  }

  /** Ends the command. Its output stays readable until the command is released. */
  kill(terminalId: string): void {
    signalGroup(this.#get(terminalId).process, 'SIGKILL')
  }

  /** Forgets the command, and also ends what it left running in the background. */
  release(terminalId: string): void {
    endGroup(this.#get(terminalId).process)
    this.#commands.delete(terminalId)
  }

  releaseAll(): void {
    for (const terminalId of this.#commands.keys()) this.release(terminalId)
  }

  #get(terminalId: string): Command {
    const command = this.#commands.get(terminalId)
    if (command) return command
    throw notFound(`There is no terminal "${terminalId}".`)
  }
}

/** Returns the end of the text within a byte limit, without a partial character at its start. */
function lastBytes(bytes: Buffer, limit: number): string {
  let start = Math.max(0, bytes.length - limit)
  while (start < bytes.length && (bytes[start]! & 0xc0) === 0x80) start += 1
  return bytes.toString('utf8', start)
}
