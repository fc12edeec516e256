import { type ChildProcess, execFile } from 'node:child_process'
import { readlinkSync } from 'node:fs'

type Running = { pid: number; parent: number; group: number; startedAt: string; program: string }
type Command = { shell: Running; agent: Running }

/** What runs commands. Agents also start programs that go on without them, such as their updates. */
const SHELL = /(?:^|\/)-?(?:(?:ba|da|fi|k|z)?sh|bwrap|codex-linux-san.*|sandbox-exec)$/

/** By then an agent that speaks of a command has started it. */
const QUIET_MS = 1000
/** An agent that leaves has ended its commands by then, or was ended itself. */
const LEAVING_MS = 5000
const POLITE_MS = 2000

/**
 * Agents run their commands in groups of their own and end them when they leave, but not when they are killed. Ends those
 * whose shell still runs while the program that waited for it is gone. What a shell has left behind is meant to go on.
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

/** Whether an agent runs a command now, which it may do in the background. False where the system can't tell. */
export async function runsCommand(agentPid: number): Promise<boolean> {
  const commands = commandsOf(agentPid, await listRunning())
  // Codex starts its MCP servers in the same way. To those it also speaks, for as long as it runs.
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

/** A shell makes way for its only command, which no name tells from an update. To that, nobody listens. */
function isPiped({ pid }: Running, stream: number): boolean {
  try {
    return /^(pipe|socket):/.test(readlinkSync(`/proc/${pid}/fd/${stream}`))
  } catch {
    // Only Linux tells.
    return false
  }
}

function end(group: number): void {
  const signal = (name: NodeJS.Signals) => {
    try {
      process.kill(-group, name)
    } catch {
      // It is gone.
    }
  }
  signal('SIGTERM')
  setTimeout(() => signal('SIGKILL'), POLITE_MS).unref()
}

/** None where the system can't tell. */
function listRunning(): Promise<Map<number, Running>> {
  return new Promise((resolve) => {
    const columns = 'pid=,ppid=,pgid=,lstart=,comm='
    execFile('ps', ['-axo', columns], { env: { ...process.env, LC_ALL: 'C' } }, (_error, stdout) => {
      const all = stdout.split('\n').flatMap((row): [number, Running][] => {
        const [pid = '', parent, group, ...rest] = row.trim().split(/\s+/)
        // Such as “Tue Dec 29 11:51:54 2026”.
        const [startedAt, program] = [rest.slice(0, 5).join(' '), rest.slice(5).join(' ')]
        if (!pid) return []
        const about = { pid: Number(pid), parent: Number(parent), group: Number(group), startedAt, program }
        return [[about.pid, about]]
      })
      resolve(new Map(all))
    })
  })
}
