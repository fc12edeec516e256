import { spawn } from 'node:child_process'
import { setTimeout as wait } from 'node:timers/promises'
import { expect, it } from 'vitest'
import { OWN_GROUP } from '../processGroup.ts'
import { endLostCommands } from './lostCommands.ts'

const AGENT = `
const { spawn } = require('node:child_process')
const run = (script) => spawn('/bin/sh', ['-c', script], { detached: true, stdio: 'ignore' }).pid
console.log(run('sleep 300; true'), run('sleep 300 & sleep 0.2'))
setInterval(() => undefined, 1000)`

const isRunning = (group: number) => {
  try {
    return process.kill(-group, 0)
  } catch {
    return false
  }
}

it.skipIf(process.platform === 'win32')(
  'ends the command of an agent that was killed, and leaves what it had started for good',
  { timeout: 20_000 },
  async () => {
    const agent = spawn(process.execPath, ['-e', AGENT], { stdio: ['pipe', 'pipe', 'ignore'], ...OWN_GROUP })
    endLostCommands(agent)
    const [awaited, left] = await new Promise<number[]>((resolve) =>
      agent.stdout.once('data', (text: Buffer) => resolve(String(text).split(' ').map(Number))),
    )
    try {
      await wait(2500)
      expect([isRunning(awaited!), isRunning(left!)]).toEqual([true, true])
      agent.kill('SIGKILL')
      await expect.poll(() => isRunning(awaited!), { timeout: 10_000 }).toBe(false)
      expect(isRunning(left!)).toBe(true)
    } finally {
      for (const group of [awaited, left]) if (isRunning(group!)) process.kill(-group!, 'SIGKILL')
    }
  },
)
