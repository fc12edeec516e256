/*
 * Checks `endLostCommands` against real processes: an agent that starts four detached groups is
 * killed, after which two groups must end and two must survive. Each group's id is the pid that
 * the agent printed, which also works once the first process has gone.
 */
import { spawn } from 'node:child_process'
import { setTimeout as wait } from 'node:timers/promises'
import { expect, it } from 'vitest'
import { OWN_GROUP } from '../processGroup.ts'
import { endLostCommands } from './lostCommands.ts'

/**
 * `; true` keeps the shell running as the parent of `sleep`. On Linux, the second has replaced its
 * shell, so only its piped output shows that it is a command. The third shell ends after 0.2
 * seconds, and the fourth has neither shell nor pipe.
 */
const AGENT = `
const { spawn } = require('node:child_process')
const run = (script, output = 'ignore') =>
  spawn('/bin/sh', ['-c', script], { detached: true, stdio: ['ignore', output, 'ignore'] }).pid
console.log(
  run('sleep 300; true'),
  run(${JSON.stringify(process.platform === 'linux' ? 'exec sleep 300' : 'sleep 300; true')}, 'pipe'),
  run('sleep 300 & sleep 0.2'),
  run('exec sleep 300'),
)
setInterval(() => undefined, 1000)`

const isRunning = (group: number) => {
  try {
    return process.kill(-group, 0)
  } catch {
    return false
  }
}

it.skipIf(process.platform === 'win32')(
  'ends the running commands of a killed agent, but not the processes that it detached',
  { timeout: 20_000 },
  async () => {
    const agent = spawn(process.execPath, ['-e', AGENT], { stdio: ['pipe', 'pipe', 'ignore'], ...OWN_GROUP })
    endLostCommands(agent)
    const [awaited, onlyOne, left, update] = await new Promise<number[]>((resolve) =>
      agent.stdout.once('data', (text: Buffer) => resolve(String(text).split(' ').map(Number))),
    )
    try {
      await wait(2500)
      // The listing runs after 1000 ms of silence, so by now the commands are known, and none may
      // have ended while the agent lives.
      expect([awaited, onlyOne, left, update].map((group) => isRunning(group!))).not.toContain(false)
      agent.kill('SIGKILL')
      const areRunning = () => [awaited, onlyOne].map((group) => isRunning(group!))
      await expect.poll(areRunning, { timeout: 10_000 }).toEqual([false, false])
      expect([isRunning(left!), isRunning(update!)]).toEqual([true, true])
    } finally {
      for (const group of [awaited, onlyOne, left, update])
        if (isRunning(group!)) process.kill(-group!, 'SIGKILL')
    }
  },
)
