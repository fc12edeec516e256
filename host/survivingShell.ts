import { type ChildProcess, spawn } from 'node:child_process'

/**
 * Starts a shell script that survives this process. Its input closes when this
 * process ends, for whatever reason.
 */
export const startSurvivingShell = (script: string, ...args: readonly string[]): ChildProcess =>
  spawn('/bin/sh', ['-c', script, 'sh', ...args], {
    cwd: '/',
    env: { PATH: '/usr/bin:/bin' },
    stdio: ['pipe', 'ignore', 'ignore'],
    detached: true,
  })
