import { spawnSync } from 'node:child_process'
import { expect, it } from 'vitest'

it('ends when its start fails, whatever runs by then', () => {
  const program = `
    import { createServer } from 'node:net'
    import { closeWithProcess, runProgram } from ${JSON.stringify(new URL('hostProcess.ts', import.meta.url))}
    await runProgram(async () => {
      closeWithProcess(async () => undefined)
      createServer().listen(0)
      throw new Error('Something unforeseen')
    })`
  const args = ['--import', 'tsx', '--input-type=module', '--eval', program]
  const { status, stderr } = spawnSync(process.execPath, args, { encoding: 'utf8', timeout: 60_000 })
  expect(stderr).toContain('Something unforeseen')
  expect(status).toBe(1)
})
