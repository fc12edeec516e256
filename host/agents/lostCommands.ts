import { type ChildProcess, execFile } from 'node:child_process'
import { readlinkSync } from 'node:fs'

type Running = { pid: number; parent: number; group: number; startedAt: string; program: string }
type Command = { shell: Running; agent: Running }

/**
 * Matches the shells and sandboxes in which agents run commands. Agents also start other programs, such as
 * their own updates, which must keep running after the agent has ended.
 */
const SHELL = /(?:^|\/)-?(?:(?:ba|da|fi|k|z)?sh|bwrap|codex-linux-san.*|sandbox-exec)$/

/**
 * How long an agent must print nothing before the host lists its commands. By then, the agent has started the
 * command that it has reported.
 */
const QUIET_MS = 1000
/**
 * How long to wait after the agent's exit before ending its commands. By then, the agent has ended all
 * commands that it could end itself.
 */
const LEAVING_MS = 5000
const POLITE_MS = 2000

/**
 * Ends the commands that an agent has left running because it was killed. Agents usually end their commands
 * on exit, and the commands don't end with the agent's process, because they run in separate process groups.
 *
 * Only ends commands whose shell is still running. If the shell has ended, what it left in the background is
 * meant to continue.
 */
export function endLostCommands(agent: ChildProcess): void {
  if (process.platform === 'win32') return
  let known: Command[] = []
  let timer: NodeJS.Timeout | undefined

  async function look(): Promise<void> {
    const running = await listRunning()
    const isThere = ({ pid, startedAt }: Running) => running.get(pid)?.startedAt === startedAt
    for (const command of known) if (isThere(command.shell) && !isThere(command.agent)) end(command.shell.pid)
    known = commandsOf(agent.pid, running)
  }
  function lookIn(delayMs: number): void {
    clearTimeout(timer)
    timer = setTimeout(() => void look(), delayMs).unref()
  }

  const hear = () => lookIn(QUIET_MS)
  agent.stdout?.on('data', hear)
  agent.once('exit', () => {
    agent.stdout?.off('data', hear)
    lookIn(LEAVING_MS)
  })
}

/** Whether an agent is running a command, also in the background. False if the system can't tell. */
export async function runsCommand(agentPid: number): Promise<boolean> {
  const commands = commandsOf(agentPid, await listRunning())
  // Codex starts its MCP servers in the same way as commands, so don't count them. They differ from commands
  // in that their input is a pipe.
  return commands.some(({ shell }) => SHELL.test(shell.program) || !isPiped(shell, INPUT))
}

function commandsOf(agentPid: number | undefined, running: ReadonlyMap<number, Running>): Command[] {
  return [...running.values()].flatMap((shell) => {
    const starter = running.get(shell.parent)
    const isOwnGroup = shell.pid === shell.group && shell.pid !== agentPid
    if (!isOwnGroup || !starter || starter.group !== agentPid) return []
    return SHELL.test(shell.program) || isPiped(shell, OUTPUT) ? { shell, agent: starter } : []
  })
}

const [INPUT, OUTPUT] = [0, 1]

/**
 * Whether a stream of the process is a pipe. This tells commands from programs such as the agent's own
 * updates, whose output the agent doesn't read. The program's name isn't always enough, because a shell may
 * be replaced by the command that it runs.
 */
function isPiped({ pid }: Running, stream: number): boolean {
  try {
    return /^(pipe|socket):/.test(readlinkSync(`/proc/${pid}/fd/${stream}`))
  } catch {
    // Only Linux has the folder `/proc`. Elsewhere, the streams of a process can't be checked.
    return false
  }
}

function end(group: number): void {
  const signal = (name: NodeJS.Signals) => {
    try {
      process.kill(-group, name)
    } catch {
      // Ignore the error: the process group has already ended.
    }
  }
  signal('SIGTERM')
  setTimeout(() => signal('SIGKILL'), POLITE_MS).unref()
}

/** Returns all running processes by their id, or none if the system doesn't list them. */
function listRunning(): Promise<Map<number, Running>> {
  return new Promise((resolve) => {
    const columns = 'pid=,ppid=,pgid=,lstart=,comm='
    execFile('ps', ['-axo', columns], { env: { ...process.env, LC_ALL: 'C' } }, (_error, stdout) => {
      const all = stdout.split('\n').flatMap((row): [number, Running][] => {
        const [pid = '', parent, group, ...rest] = row.trim().split(/\s+/)
        // The start time has five words, such as “Tue Dec 29 11:51:54 2026”.
        const [startedAt, program] = [rest.slice(0, 5).join(' '), rest.slice(5).join(' ')]
        if (!pid) return []
        const about = { pid: Number(pid), parent: Number(parent), group: Number(group), startedAt, program }
        return [[about.pid, about]]
      })
      resolve(new Map(all))
    })
  })
}
