import { type ChildProcess, spawn } from 'node:child_process'

/** Goes on when this process is gone, however that ended. Its input closes then. */
export const startSurvivingShell = (script: string, ...args: readonly string[]): ChildProcess =>
  spawn('/bin/sh', ['-c', script, 'sh', ...args], {
    cwd: '/',
    env: { PATH: '/usr/bin:/bin' },
    stdio: ['pipe', 'ignore', 'ignore'],
    detached: true,
  })
