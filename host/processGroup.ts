import { spawnSync, type ChildProcess } from 'node:child_process'
import type { Socket } from 'node:net'
import { setTimeout as wait } from 'node:timers/promises'
import { programPath } from './programPath.ts'
import { startSurvivingShell } from './survivingShell.ts'

/** For `spawn`: a group of its own, so that whatever the program starts can be ended with it. */
export const OWN_GROUP = { detached: process.platform !== 'win32' } as const

const groups = new Set<ChildProcess>()

/** Groups outlive the host that started them. Ends this one with it, unless `endGroup` did before. */
export function endWithHost(child: ChildProcess): void {
  if (groups.size === 0) process.once('exit', endAllGroups)
  groups.add(child)
  // The system gives its number to other programs later, which must not end with this host.
  child.once('exit', () => {
    if (!isGroupAlive(child)) forgetGroup(child)
  })
  tellWatchdog()
}

/** Ends the program, if it still runs, and all that it started. */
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
 * A host that is killed ends nothing. This shell hears of every change of the groups, and its input closes however
 * the host ends. It leaves agents a moment to save their sessions, as they do when their own input closes.
 */
const WATCHDOG = `
while read -r line; do groups=$line; done
[ -n "$groups" ] || exit 0
for signal in TERM KILL; do
  sleep 1
  for group in $groups; do kill -s $signal -- -$group; done
done`

let watchdog: Socket | undefined

function tellWatchdog(): void {
  // There the system ends the host's programs with it.
  if (process.platform === 'win32') return
  if (groups.size === 0) {
    watchdog?.end('\n')
    watchdog = undefined
    return
  }
  watchdog ??= startWatchdog()
  watchdog?.write(`${[...groups].flatMap(({ pid }) => pid ?? []).join(' ')}\n`)
}

function startWatchdog(): Socket | undefined {
  const shell = startSurvivingShell(WATCHDOG)
  const input = (shell.stdin ?? undefined) as Socket | undefined
  // The next change starts another one.
  const forget = () => {
    if (watchdog === input) watchdog = undefined
  }
  shell.on('error', forget).on('exit', forget).unref()
  input?.on('error', forget).unref()
  return input
}

/** Resolves when the program and all that it started are gone, or when the time is over; tells which. */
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
    // Windows has no groups, but knows who started whom. The id of a program that has ended may be another's by now.
    else if (child.exitCode === null && child.signalCode === null) {
      const options = { windowsHide: true, stdio: 'ignore' } as const
      spawnSync(programPath('taskkill.exe'), ['/pid', String(child.pid), '/t', '/f'], options)
    }
  } catch {
    // The whole group is gone already.
  }
}

function endAllGroups(): void {
  for (const child of groups) signalGroup(child, 'SIGKILL')
  groups.clear()
  tellWatchdog()
}
