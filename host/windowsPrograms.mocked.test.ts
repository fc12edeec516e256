/*
 * Checks how programs are started and ended on Windows, on any system, by changing
 * `process.platform` for the duration of these tests.
 */
import { spawnSync, type ChildProcess } from 'node:child_process'
import { afterAll, beforeAll, expect, it, vi } from 'vitest'
import { signalGroup } from './processGroup.ts'

// Only `spawnSync` is replaced. `spawn` stays real, so the tests below do try to start the command
// interpreter.
vi.mock(import('node:child_process'), async (importOriginal) => ({
  ...(await importOriginal()),
  spawnSync: vi.fn(),
}))

const { platform } = process
beforeAll(() => void Object.defineProperty(process, 'platform', { value: 'win32' }))
afterAll(() => void Object.defineProperty(process, 'platform', { value: platform }))

it('ends a program and everything it has started, but not a new process with the same id', () => {
  // Process 7 has an exit code, so its id may already belong to another program. Only process 8
  // may be ended.
  signalGroup({ pid: 7, exitCode: 0, signalCode: null } as ChildProcess, 'SIGKILL')
  signalGroup({ pid: 8, exitCode: null, signalCode: null } as ChildProcess, 'SIGKILL')
  // Windows' own program must be called by its full path, because a project may contain one with the same
  // name.
  const taskkill = String.raw`C:\Windows\System32\taskkill.exe`
  expect(vi.mocked(spawnSync).mock.calls).toMatchObject([[taskkill, ['/pid', '8', '/t', '/f'], {}]])
})

it("starts npm's .cmd files through the command interpreter", async () => {
  const { spawnProgram } = await import('./spawnProgram.ts')
  // The interpreter is missing on other systems, and an `error` event without a listener would be
  // thrown.
  const child = spawnProgram('agent.cmd', []).on('error', () => undefined)
  expect(child.spawnfile).toMatch(/cmd\.exe$/i)
})

it('passes a whole command line to the command interpreter unchanged', async () => {
  const { spawnProgram } = await import('./spawnProgram.ts')
  const child = spawnProgram('npm test', [], { shell: true }).on('error', () => undefined)
  expect(child.spawnargs.at(-1)).toBe('"npm test"')
})
