/*
 * Runs short programs in Node processes of their own, since `runProgram` may end its process and
 * changes how the output streams write. Each test passes source text through `argsFor`, then
 * judges the child from outside: by its exit status, its error output, a timeout or a file that it
 * leaves behind.
 */
import { spawnSync } from 'node:child_process'
import { existsSync, mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { spawn as spawnInTerminal } from '@lydell/node-pty'
import { expect, it, onTestFinished } from 'vitest'
import { clearFolder } from './testing/clearFolder.ts'

const argsFor = (program: string) => [
  '--import',
  'tsx',
  '--input-type=module',
  '--eval',
  `import { closeWithProcess, runProgram } from ${JSON.stringify(new URL('hostProcess.ts', import.meta.url))}\n${program}`,
]
const fileNamed = (name: string) => {
  const folder = mkdtempSync(join(tmpdir(), 'quorvane-process-'))
  onTestFinished(() => clearFolder(folder))
  return join(folder, name)
}
const run = (program: string) =>
  spawnSync(process.execPath, argsFor(program), { encoding: 'utf8', timeout: 60_000 })

it('exits when its start fails, even if a server is still running', () => {
  // The listening server would keep the event loop alive, so status 1 shows that the failed start
  // ended the process explicitly.
  const { status, stderr } = run(`
    import { createServer } from 'node:net'
    await runProgram(async () => {
      closeWithProcess(async () => undefined)
      createServer().listen(0)
      throw new Error('Something unforeseen')
    })`)
  expect(stderr).toContain('Something unforeseen')
  expect(status).toBe(1)
})

it.skipIf(process.platform === 'win32')('exits even if reading a file never ends', () => {
  // Opening a named pipe for reading blocks until something opens it for writing, which never
  // happens here.
  const pipe = fileNamed('pipe')
  spawnSync('mkfifo', [pipe])
  const { error } = run(`
    import { readFile } from 'node:fs'
    await runProgram(async () => {
      readFile(${JSON.stringify(pipe)}, () => undefined)
      setTimeout(() => process.exit(0), 100)
    })`)
  // `spawnSync` sets `error` if the child has to be killed after 60 seconds.
  expect(error).toBeUndefined()
})

it('keeps working while its terminal accepts no output', async () => {
  const mark = fileNamed('mark')
  // The mark is written only once about 1 MB of output has been accepted, although nobody reads
  // it.
  const program = `
    import { writeFileSync } from 'node:fs'
    await runProgram(async () => undefined)
    for (let line = 0; line < 1000; line += 1) console.log('x'.repeat(1000))
    writeFileSync(${JSON.stringify(mark)}, '')
    setInterval(() => undefined, 1000)`
  const terminal = spawnInTerminal(process.execPath, argsFor(program), {})
  onTestFinished(() => terminal.kill())
  terminal.pause()
  await expect.poll(() => existsSync(mark)).toBe(true)
})
