/*
 * Checks that the guard can find a program by its mark alone. A separate Node process starts a
 * guard and a sleeping program, then kills itself without calling `watch`, so the guard never
 * learns the id.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { createRequire } from 'node:module'
import { pathToFileURL } from 'node:url'
import { expect, it } from 'vitest'
import { isProcessAlive } from './endProcessTree.ts'

it('ends a program that was started just before its parent was killed', async () => {
  const module = new URL('endProcessTree.ts', import.meta.url).href
  // Writes the id synchronously, so that it is out before SIGKILL.
  const starter = `
    import { spawn } from 'node:child_process'
    import { writeSync } from 'node:fs'
    import { startProcessGuard } from '${module}'
    const guard = startProcessGuard()
    const env = { ...process.env, ...guard.env }
    const { pid } = spawn('sleep', ['600'], { detached: true, stdio: 'ignore', env })
    writeSync(1, String(pid))
    process.kill(process.pid, 'SIGKILL')`
  // Plain `node` runs the starter, so this loader handles the imported TypeScript module.
  const tsx = pathToFileURL(createRequire(import.meta.url).resolve('tsx')).href
  const killed = spawn(process.execPath, ['--import', tsx, '--input-type=module', '-e', starter], {
    stdio: ['ignore', 'pipe', 'inherit'],
  })
  const [told] = (await once(killed.stdout, 'data')) as [Buffer]
  const pid = Number(told)
  expect(pid).toBeGreaterThan(0)
  await expect.poll(() => isProcessAlive(pid)).toBe(false)
})
