import { spawnSync, type ChildProcess } from 'node:child_process'
import type { Socket } from 'node:net'
import { setTimeout as wait } from 'node:timers/promises'
import { programPath } from './programPath.ts'
import { startSurvivingShell } from './survivingShell.ts'

/**
 * Options for `spawn` that put the program into its own process group, so that all its child
 * processes can be ended with it.
 */
export const OWN_GROUP = { detached: process.platform !== 'win32' } as const

const groups = new Set<ChildProcess>()

/**
 * Ends the program and all its child processes when the host ends, unless `endGroup` has ended them before.
 * The operating system would leave them running.
 */
export function endWithHost(child: ChildProcess): void {
  // If the program couldn't start, for example because it isn't installed, no event says that it has ended.
  if (child.pid === undefined) return
  if (groups.size === 0) process.once('exit', endAllGroups)
  groups.add(child)
  // Forget the group once all of its programs have ended. The system may then give its id to another program,
  // which the host would end by mistake.
  child.once('exit', () => {
    if (!isGroupAlive(child)) forgetGroup(child)
  })
  tellWatchdog()
}

/** Ends the program and all its child processes. */
export function endGroup(child: ChildProcess): void {
  if (groups.has(child)) signalGroup(child, 'SIGKILL')
  forgetGroup(child)
}

function forgetGroup(child: ChildProcess): void {
  if (!groups.delete(child)) return
  if (groups.size === 0) process.removeListener('exit', endAllGroups)
  tellWatchdog()
}

/**
 * A shell script that ends all programs of the host if the host itself is killed. The host writes the ids of
 * their process groups to the script's input, which closes when the host ends for any reason. Agents then get
 * a second to save their sessions.
 */
const WATCHDOG = `
while read -r line; do groups=$line; done
[ -n "$groups" ] || exit 0
for signal in TERM KILL; do
  sleep 1
  for group in $groups; do kill -s $signal -- -$group; done
done`

let watchdog: Socket | undefined
let idle: NodeJS.Timeout | undefined
/** The host starts Git all the time, so a watchdog without programs waits a while for the next one. */
const MAX_IDLE_MS = 30_000

function tellWatchdog(): void {
  // Windows needs no watchdog: it ends the host's programs together with the host.
  if (process.platform === 'win32') return
  clearTimeout(idle)
  if (groups.size === 0) {
    watchdog?.write('\n')
    idle = setTimeout(() => {
      watchdog?.end()
      watchdog = undefined
    }, MAX_IDLE_MS).unref()
    return
  }
  watchdog ??= startWatchdog()
  watchdog?.write(`${[...groups].flatMap(({ pid }) => pid ?? []).join(' ')}\n`)
}

function startWatchdog(): Socket | undefined {
  const shell = startSurvivingShell(WATCHDOG)
  const input = (shell.stdin ?? undefined) as Socket | undefined
  // Forgets a watchdog that has ended. The host starts a new one when it next starts or ends a program.
  const forget = () => {
    if (watchdog === input) watchdog = undefined
  }
  shell.on('error', forget).on('exit', forget).unref()
  input?.on('error', forget).unref()
  return input
}

/**
 * Waits until the program and all its child processes have ended. Returns false if the
 * time limit is reached first.
 */
export async function groupEnds(child: ChildProcess, limitMs: number): Promise<boolean> {
  const end = Date.now() + limitMs
  while (isGroupAlive(child)) {
    if (Date.now() >= end) return false
    await wait(LOOK_EVERY_MS)
  }
  return true
}

const LOOK_EVERY_MS = 20

function isGroupAlive(child: ChildProcess): boolean {
  if (child.pid === undefined) return false
  if (process.platform === 'win32') return child.exitCode === null && child.signalCode === null
  try {
    return process.kill(-child.pid, 0)
  } catch {
    return false
  }
}

export function signalGroup(child: ChildProcess, signal: NodeJS.Signals): void {
  if (child.pid === undefined) return
  try {
    if (process.platform !== 'win32') process.kill(-child.pid, signal)
    // Windows has no process groups, but `taskkill /t` ends all child processes. Don't call it for a program
    // that has ended, whose id may have been reused.
    else if (child.exitCode === null && child.signalCode === null) {
      const options = { windowsHide: true, stdio: 'ignore' } as const
      spawnSync(programPath('taskkill.exe'), ['/pid', String(child.pid), '/t', '/f'], options)
    }
  } catch {
    // The group has ended already.
  }
}

function endAllGroups(): void {
  for (const child of groups) signalGroup(child, 'SIGKILL')
  groups.clear()
  tellWatchdog()
}
