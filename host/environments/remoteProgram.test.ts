/*
 * Runs the generated program and the Node search command in real child processes, with a fresh
 * temporary folder as the home. startBuild fakes an installed, running build with files and a
 * dummy process, and stopThere then plays the host's socket while the program handles a stop
 * request. Both share home, root and running, so startBuild has to come first. The last two tests
 * send code through standard input and check what is printed.
 */
import { type ChildProcess, spawn, spawnSync } from 'node:child_process'
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import { afterEach, beforeEach, expect, it } from 'vitest'
import { findExecutable } from '../agents/findExecutable.ts'
import { ANSWER_MARK, remoteProgram, RUN_NODE } from './remoteProgram.ts'

let home: string
let root: string
let running: ChildProcess
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'quorvane-far-'))
  root = join(home, '.quorvane/host')
  mkdirSync(root, { recursive: true })
})
afterEach(() => {
  running?.kill()
  rmSync(home, { recursive: true })
})

/**
 * Starts a program that stands in for a host of this build, and records it in `process.json`. As long as the
 * program runs, the test itself answers requests to that host.
 */
function startBuild(build: string, version: string, program = join(root, build, 'main.js')) {
  mkdirSync(join(root, build))
  writeFileSync(join(root, build, 'package.json'), JSON.stringify({ version }))
  writeFileSync(program, 'setInterval(() => {}, 1000)')
  // The script's path becomes part of the command line, in which findOwnHost looks for the build's
  // folder.
  running = spawn(process.execPath, [program])
  writeFileSync(join(root, 'process.json'), JSON.stringify({ pid: running.pid, build }))
}

async function stopThere(): Promise<unknown> {
  const runDir = join(home, 'data/quorvane/run')
  mkdirSync(runDir, { recursive: true })
  writeFileSync(join(runDir, 'address'), join(runDir, 'socket'))
  const host = createServer((socket) =>
    socket.end(JSON.stringify({ pairingUrl: 'http://127.0.0.1:1/#token=t' })),
  )
  host.listen(join(runDir, 'socket'))
  // Once the process has ended, connecting fails, so the program's last look for a host finds none
  // and it answers done.
  running.once('exit', () => host.close())
  const env = { ...process.env, HOME: home, XDG_DATA_HOME: join(home, 'data') }
  const child = spawn(process.execPath, ['--input-type=module', '-'], {
    env,
    stdio: ['pipe', 'pipe', 'inherit'],
  })
  child.stdin.end(remoteProgram({ action: 'stop', build: 'ours', version: '1.10.0' }))
  const answer = (await text(child.stdout)).split(ANSWER_MARK)[1]!
  host.close()
  return JSON.parse(answer)
}
/**
 * A process that was ended by a signal keeps a null exitCode and gets a signalCode, so both have
 * to be null.
 */
const isRunning = () => running.exitCode === null && running.signalCode === null

it.skipIf(process.platform !== 'linux').each([
  { name: 'stops an older host', build: 'earlier', version: '1.9.0', kind: 'done', survives: false },
  {
    name: 'keeps a host that is already updated',
    build: 'ours',
    version: '1.10.0',
    kind: 'done',
    survives: true,
  },
  {
    name: 'refuses to stop a newer host',
    build: 'later',
    version: '1.11.0',
    kind: 'failed',
    survives: true,
  },
])('$name', async ({ build, version, kind, survives }) => {
  startBuild(build, version)
  expect(await stopThere()).toMatchObject({ kind })
  expect(isRunning()).toBe(survives)
})

it.skipIf(process.platform !== 'linux')(
  "doesn't kill another program that now has the old host's process id",
  async () => {
    // This script lies outside the folder of the build, so its command line doesn't match the
    // record. findOwnHost returns nothing, no signal is sent, and the socket still answers
    // afterwards.
    startBuild('earlier', '1.9.0', join(home, 'bakery.js'))
    expect(await stopThere()).toMatchObject({ kind: 'failed', reason: expect.stringContaining('by hand') })
    expect(isRunning()).toBe(true)
  },
)

it.each(
  ['sh', 'bash', 'zsh', 'fish', 'tcsh'].filter((shell) => findExecutable(shell, process.env.PATH ?? '')),
)('starts Node.js for an account whose shell is %s', (shell) => {
  const { stdout, stderr } = spawnSync(shell, ['-c', RUN_NODE], {
    input: 'console.log(typeof process)',
    env: { ...process.env, HOME: home },
    encoding: 'utf8',
  })
  expect({ stdout, stderr }).toEqual({ stdout: 'object\n', stderr: '' })
})

it.skipIf(process.platform === 'win32')(
  "starts the remote host with the variables from the user's login files",
  () => {
    // The greeting has no line break, so the environment follows it on the same line, and the
    // sleep can keep the output open. Neither may keep the program from reading the answer.
    writeFileSync(join(home, '.profile'), 'printf "Good morning "\nexport OVEN_KEY=warm\nsleep 9 &')
    mkdirSync(join(root, 'ours'))
    // Without this file, start would answer missing and launch nothing.
    writeFileSync(join(root, 'ours/finished'), '')
    writeFileSync(join(root, 'ours/quorvane.cjs'), 'throw new Error(`The oven is ${process.env.OVEN_KEY}.`)')
    const { stdout } = spawnSync(process.execPath, ['--input-type=module', '-'], {
      input: remoteProgram({ action: 'start', build: 'ours', version: '1.0.0' }),
      env: { ...process.env, HOME: home, SHELL: '/bin/sh' },
      encoding: 'utf8',
    })
    // The fake host's error goes to the log, where start picks the line that begins with Error as
    // the reason.
    expect(stdout).toContain('The oven is warm.')
  },
)
