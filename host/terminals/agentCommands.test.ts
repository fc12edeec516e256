/*
 * Runs real child processes through one shared `AgentCommands` and checks their output, exit
 * status and cleanup. Each test creates a command and reads its output by ID. Finished commands
 * stay registered, so their output is still readable after `waitForExit`, until `afterAll`
 * releases them together.
 */
import { tmpdir } from 'node:os'
import { afterAll, expect, it } from 'vitest'
import { AgentCommands } from './agentCommands.ts'
import { Terminal } from './terminal.ts'

const seen: string[] = []
const commands = new AgentCommands({ cwd: tmpdir(), onOutput: (_id, text) => seen.push(text) })
afterAll(() => commands.releaseAll())

it('runs a program with its exact arguments, and a single command line in a shell', async () => {
  // Arguments are given, so no shell expands `$HOME` or runs `ls`.
  const direct = commands.create({ command: 'printf', args: ['%s', '$HOME; ls'] }).terminalId
  const shell = commands.create({ command: 'echo out; echo err >&2; exit 4' }).terminalId
  expect(await commands.waitForExit(direct)).toEqual({ exitCode: 0, signal: null })
  expect(commands.output(direct).output).toBe('$HOME; ls')
  expect(await commands.waitForExit(shell)).toEqual({ exitCode: 4, signal: null })
  // The two streams arrive through separate pipes in no fixed order, hence the sorting. The empty
  // entry follows the last newline.
  expect(commands.output(shell).output.split('\n').sort()).toEqual(['', 'err', 'out'])
  expect(seen.join('')).toContain('err')
})

it('keeps the end of a long output without cutting characters', async () => {
  // The text has 1 + 2 + 2 + 2 = 7 bytes. The last 5 begin with the second byte of `ä`, which is
  // skipped, so 4 bytes remain.
  const { terminalId } = commands.create({ command: `printf 'aäöü'`, outputByteLimit: 5 })
  await commands.waitForExit(terminalId)
  expect(commands.output(terminalId)).toMatchObject({ output: 'öü', truncated: true })
})

it('ends a command with everything it started', async () => {
  // The loop runs in the background of the shell, so ending only the shell would leave it
  // printing.
  const { terminalId } = commands.create({ command: 'while sleep 0.02; do echo alive; done & wait' })
  await expect.poll(() => commands.output(terminalId).output).toContain('alive')
  commands.kill(terminalId)
  expect(await commands.waitForExit(terminalId)).toMatchObject({ signal: 'SIGKILL' })
  const { output } = commands.output(terminalId)
  // Long enough for a surviving loop to print several more times.
  await new Promise((resolve) => setTimeout(resolve, 100))
  expect(commands.output(terminalId).output).toBe(output)
})

it.runIf(process.platform === 'linux')("gives a command no access to the user's terminals", async () => {
  const size = { cols: 80, rows: 24 }
  const listeners = { output: () => undefined, exit: () => undefined }
  const open = () =>
    new Terminal({ file: '/bin/sleep', args: ['100'], cwd: tmpdir(), env: {}, size }, listeners)
  const terminals = [open(), open()]
  const { terminalId } = commands.create({ command: 'ls -l /proc/self/fd' })
  expect(await commands.waitForExit(terminalId)).toMatchObject({ exitCode: 0 })
  // `ls` lists its own descriptors. From standard input onwards, none may be the `ptmx` side of a
  // terminal that this process holds open.
  expect(commands.output(terminalId).output).toMatch(/0 -> (?![^]*ptmx)/)
  for (const terminal of terminals) terminal.close()
})

it('reports that a command has ended if its program does not exist', async () => {
  // With an argument there is no shell to return 127, so the code comes from the handler of the
  // child's `error` event.
  const { terminalId } = commands.create({ command: 'no-such-program', args: ['x'] })
  expect(await commands.waitForExit(terminalId)).toEqual({ exitCode: 127, signal: null })
})
