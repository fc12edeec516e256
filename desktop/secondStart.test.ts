/*
 * Tests how a later start deals with the process that holds the data folder. One test sends
 * requests through a real socket from a separate Node.js process, and the other locks a real store
 * and releases it during the wait.
 */
import { spawn } from 'node:child_process'
import { mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import { expect, it } from 'vitest'
import { remoteProgram } from '../host/environments/remoteProgram.ts'
import { openStore } from '../host/store/openStore.ts'
import { answerSecondStarts, startWhenFree, type Reply } from './secondStart.ts'

it.skipIf(process.platform !== 'linux')(
  'creates a pairing link over SSH with only the requested rights',
  async () => {
    const home = mkdtempSync(join(tmpdir(), 'quorvane-far-'))
    const dataDir = join(home, 'quorvane')
    mkdirSync(dataDir)
    const pairingUrl = 'http://127.0.0.1:1/#token=t'
    const asked: unknown[] = []
    const stop = await answerSecondStarts(dataDir, async (...wish): Promise<Reply> => {
      asked.push(wish)
      return { kind: 'link', pairingUrl, ownerGeneration: '' }
    })
    // No scopes and an empty list must stay distinct. A bare `link` splits into no scopes, which
    // gives `undefined`, while a request with a trailing space yields one empty scope, which ends
    // up as `[]`.
    for (const scopes of [undefined, ['session:read', 'session:operate'], []]) {
      expect(
        await runThere(remoteProgram({ action: 'start', build: 'b', version: '1', scopes }), home),
      ).toContain(pairingUrl)
    }
    stop()
    rmSync(home, { recursive: true })
    expect(asked).toEqual([
      ['link', undefined],
      ['link', ['session:read', 'session:operate']],
      ['link', []],
    ])
  },
)

it('waits for a host that is shutting down, but fails at once if another host keeps running', async () => {
  const dataDir = mkdtempSync(join(tmpdir(), 'quorvane-taken-'))
  const start = async () => openStore(join(dataDir, 'quorvane.sqlite'))
  const ending = await start()
  await expect(startWhenFree(start, () => true)).rejects.toThrow('Another running host')
  const next = startWhenFree(start, () => false)
  // The first try runs at once and fails, since the store is still open. Tries follow about every
  // 200 ms, so the one at about 400 ms succeeds.
  setTimeout(ending.close, 300)
  ;(await next).close()
  rmSync(dataDir, { recursive: true })
})

/** Runs a program like SSH does on a remote machine: Node.js reads it from standard input. */
async function runThere(program: string, home: string): Promise<string> {
  const env = { ...process.env, XDG_DATA_HOME: home }
  const child = spawn(process.execPath, ['--input-type=module', '-'], {
    env,
    stdio: ['pipe', 'pipe', 'inherit'],
  })
  // Ending the input matters, because Node.js runs the program only once it has read all of it.
  child.stdin.end(program)
  return text(child.stdout)
}
