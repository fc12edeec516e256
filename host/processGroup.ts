import type { ChildProcess } from 'node:child_process'
import { setTimeout as wait } from 'node:timers/promises'

/** For `spawn`: a group of its own, so that whatever the program starts can be ended with it. */
export const OWN_GROUP = { detached: process.platform !== 'win32' } as const

const groups = new Set<ChildProcess>()

/** Groups outlive the host that started them. Ends this one with it, unless `endGroup` did before. */
export function endWithHost(child: ChildProcess): void {
  if (groups.size === 0) process.once('exit', endAllGroups)
  groups.add(child)
}

/** Ends the program, if it still runs, and all that it started. */
export function endGroup(child: ChildProcess): void {
  signalGroup(child, 'SIGKILL')
  groups.delete(child)
  if (groups.size === 0) process.removeListener('exit', endAllGroups)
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
    if (process.platform === 'win32') child.kill(signal)
    else process.kill(-child.pid, signal)
  } catch {
    // The whole group is gone already.
  }
}

function endAllGroups(): void {
  for (const child of groups) signalGroup(child, 'SIGKILL')
}
