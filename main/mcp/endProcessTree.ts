import { spawn, spawnSync, type ChildProcess } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import type { Socket } from 'node:net'
import { setTimeout as wait } from 'node:timers/promises'
import { programPath } from '../../host/programPath.ts'

/**
 * Stops a program and everything that it has started. The program must have its own process group: package
 * runners such as npx don't pass signals on, and the server behind them would run forever.
 */
export function endProcessTree(pid: number | null | undefined, signal: NodeJS.Signals = 'SIGTERM'): void {
  if (!pid || !Number.isInteger(pid) || pid < 0) return
  if (process.platform !== 'win32') return void trySignal(-pid, signal)
  if (!isProcessAlive(pid)) return
  const options = { windowsHide: true, stdio: 'ignore', timeout: 5000 } as const
  const taskkill = spawnSync(programPath('taskkill.exe'), ['/PID', String(pid), '/T', '/F'], options)
  if (taskkill.status !== 0) trySignal(pid, signal)
}

export type ProcessGuard = {
  env: NodeJS.ProcessEnv
  watch(pid: number): void
  dismiss(): void
}

/**
 * A shell script that kills a program when the script's input closes. It reads a unique mark and the
 * program's id. If this process was killed before it could send the id, the script searches all processes for
 * one with the mark in its environment. It searches several times, because the program may still be starting.
 * Without a mark it exits, because an empty text would match every program of the user.
 */
const GUARD = `
read -r mark; read -r pid; read -r _
[ -n "$mark" ] || exit
if [ -n "$pid" ]; then kill -s KILL -- "-$pid"; exit; fi
for delay in 0 1 3; do
  sleep $delay
  if [ -r /proc/self/environ ]; then
    for file in $(grep -lsF "$mark" /proc/[0-9]*/environ); do
      file=\${file#/proc/}
      kill -s KILL "\${file%/environ}"
    done
  else
    ps -axEww -o pid=,command= | while read -r pid command; do
      case $command in *"$mark"*) kill -s KILL "$pid" ;; esac
    done
  fi
done`

/**
 * Returns a guard that stops a program when this process ends. Except on Windows, that even works if this
 * process is killed, because the guard's input then closes. Start the guard before the program. Otherwise, a
 * kill in between would leave the program running.
 */
export function startProcessGuard(): ProcessGuard {
  if (process.platform === 'win32') {
    let end: (() => void) | undefined
    return {
      env: {},
      watch(pid) {
        end = () => endProcessTree(pid)
        process.once('exit', end)
      },
      dismiss() {
        if (end) process.off('exit', end)
      },
    }
  }
  const mark = randomUUID()
  const guard = spawn('/bin/sh', ['-c', GUARD], {
    cwd: '/',
    env: { PATH: '/usr/bin:/bin' },
    stdio: ['pipe', 'ignore', 'ignore'],
    detached: true,
  })
  // Ignore errors: without a shell, the guard can't start, but servers can still notice that their input
  // closes, and exit.
  guard.on('error', () => undefined).unref()
  ;(guard.stdin as Socket).on('error', () => undefined).unref()
  guard.stdin.write(`${mark}\n`)
  return {
    env: { QUORVANE_STARTED_BY: mark },
    watch: (pid) => void guard.stdin.write(`${pid}\n`),
    dismiss: () => void guard.kill('SIGKILL'),
  }
}

const LOOK_EVERY_MS = 10

/**
 * Resolves when the program and everything that it has started have exited, or after the time limit. On
 * Windows, only waits for the program itself.
 */
export async function processTreeEnds(child: ChildProcess, limitMs: number): Promise<void> {
  const end = Date.now() + limitMs
  const isAlive = () =>
    process.platform === 'win32'
      ? child.exitCode === null && child.signalCode === null
      : trySignal(-child.pid!, 0)
  while (isAlive() && Date.now() < end) await wait(LOOK_EVERY_MS)
}

export const isProcessAlive = (pid: number): boolean => trySignal(pid, 0)

function trySignal(target: number, signal: NodeJS.Signals | 0): boolean {
  try {
    return process.kill(target, signal)
  } catch {
    return false // The process has exited.
  }
}
