import { mkdtempSync, readFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, it, onTestFinished, vi } from 'vitest'
import { startAgentProcess } from './agentProcess.ts'
import { clearFolder } from '../testing/clearFolder.ts'
import { ownPlace } from '../trust/trustedPlace.ts'

const folder = mkdtempSync(join(tmpdir(), 'quorvane-agent-'))
afterAll(() => clearFolder(folder))

function start(program: string, signal?: AbortSignal) {
  const definition = { kind: 'x', label: 'Test agent', command: process.execPath, args: ['-e', program] }
  const options = {
    definition,
    cwd: ownPlace(folder),
    appVersion: '0',
    capabilities: {},
    handlers: () => undefined,
  }
  return startAgentProcess({ ...options, signal })
}

it('kills an agent that hangs during its start, including its child processes', async () => {
  const file = join(folder, 'pid')
  const stopping = new AbortController()
  onTestFinished(() => stopping.abort())
  const started = start(
    `const child = require('child_process').spawn('sleep', ['60'])
     require('fs').writeFileSync(${JSON.stringify(file)}, String(child.pid))
     setInterval(() => {}, 1000)`,
    stopping.signal,
  )
  await vi.waitFor(() => expect(readFileSync(file, 'utf8')).not.toBe(''))
  const pid = Number(readFileSync(file, 'utf8'))
  stopping.abort()
  await expect(started).rejects.toThrow()
  await vi.waitFor(() => expect(() => process.kill(pid, 0)).toThrow())
})

it.each([
  [
    'that does not speak the protocol',
    `console.log('Welcome!\\n[1]\\n{}'); console.error('\\x1b[31mNo licence\\x1b[0m found.'); process.exitCode = 3`,
    'Test agent ended unexpectedly (exit code 3).\nNo licence found.',
  ],
  [
    'that the system has killed',
    `console.error('All is well.'); process.kill(process.pid, 'SIGKILL')`,
    'Test agent was killed by the system. It may have run out of memory.',
  ],
  [
    'that imports something which only a newer Node.js has',
    `import('data:text/javascript,import { later } from "node:zlib"')`,
    `Test agent needs a newer Node.js than ${process.version}. Install one, then start Quorvane again.`,
  ],
  [
    'that requires a module which only a newer Node.js has',
    `require('node:later')`,
    `Test agent needs a newer Node.js than ${process.version}. Install one, then start Quorvane again.`,
  ],
])('explains the failure of an agent %s', async (_which, program, reason) => {
  await expect(start(program)).rejects.toHaveProperty('message', reason)
})

it.each([
  ['', 'localhost,127.0.0.1'],
  ['intern.example', 'intern.example,localhost,127.0.0.1'],
  // In `NO_PROXY`, `*` only disables the proxy if it's the only entry, so nothing may be added.
  ['*', '*'],
])('lets agents reach local servers without the proxy if NO_PROXY is "%s"', async (known, expected) => {
  onTestFinished(() => void vi.unstubAllEnvs())
  vi.stubEnv('no_proxy', undefined)
  vi.stubEnv('NO_PROXY', known)
  vi.stubEnv('HTTP_PROXY', 'http://proxy.example:8080')
  const program = 'console.error(process.env.NO_PROXY, process.env.no_proxy)'
  await expect(start(program)).rejects.toThrow(`\n${expected} ${expected}`)
})
