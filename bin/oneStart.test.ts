/*
 * Runs `prepareOnce` twice at once on a socket that a killed process left behind, and expects a
 * single preparation.
 */
import { spawnSync } from 'node:child_process'
import { existsSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, it, onTestFinished } from 'vitest'
import { prepareOnce } from './oneStart.mjs'

it.skipIf(process.platform === 'win32')(
  'builds only once when the app is started twice at the same time, even after a start was killed',
  async () => {
    const folder = mkdtempSync(join(tmpdir(), 'start-'))
    onTestFinished(() => rmSync(folder, { recursive: true }))
    const address = join(folder, 'socket')
    // SIGKILL leaves Node no chance to remove the socket's file, so the path exists but nobody
    // listens.
    const killed = `require('net').createServer().listen(process.argv[1], () => process.kill(process.pid, 'SIGKILL'))`
    spawnSync(process.execPath, ['-e', killed, address])
    expect(existsSync(address)).toBe(true)

    // The work ends only when the waiting start calls `end` as its `onWaiting`, so the two starts
    // surely overlap.
    let end = () => {}
    const work = new Promise<void>((resolve) => (end = resolve))
    const done: string[] = []
    const start = async () => {
      await prepareOnce(address, () => work.then(() => void done.push('prepared')), end)
      done.push('started')
    }
    await Promise.all([start(), start()])
    expect(done).toEqual(['prepared', 'started', 'started'])
  },
)
