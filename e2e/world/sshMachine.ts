import { execFileSync, spawn, spawnSync } from 'node:child_process'
import {
  chmodSync,
  existsSync,
  mkdirSync,
  readFileSync,
  renameSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { type AddressInfo, connect, createServer } from 'node:net'
import { userInfo } from 'node:os'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { findProgram } from '../../bin/programs.mjs'
import { ROOT } from '../harness/testBuild.ts'
import { checkoutAt, type Checkout, emptyPlace, removePlace } from './place.ts'

export const hasSshServer = findProgram('sshd') !== undefined

/** A machine with a home of its own behind a real SSH server on this one's loopback. */
export type SshMachine = {
  target: string
  port: number
  identityFile: string
  home: string
  checkout: Checkout
  /** Cuts every connection. Programs that were started over them go on. */
  disconnect(): Promise<void>
  /** Lets connections in again, with another host key when the machine is to look like another one. */
  listen(options?: { newKey?: boolean }): Promise<void>
  /** The host that was sent there ends, and one of an earlier version takes its place. */
  startEarlierHost(): Promise<void>
  end(): Promise<void>
}

/** Ends the machine and its host however the work ends. */
export async function withSshMachine(work: (machine: SshMachine) => Promise<void>): Promise<void> {
  const machine = await startSshMachine()
  await work(machine).finally(machine.end)
}

export async function startSshMachine(): Promise<SshMachine> {
  const place = emptyPlace()
  const { folder, home, bin } = place
  const keys = join(folder, 'keys')
  mkdirSync(keys, { mode: 0o700 })
  const makeKey = (name: string) =>
    execFileSync('ssh-keygen', ['-q', '-t', 'ed25519', '-N', '', '-f', join(keys, name)], { stdio: 'ignore' })
  makeKey('host')
  makeKey('other-host')
  makeKey('user')
  chmodSync(folder, 0o755)
  // The packages are here already, and a test must not ask for them again.
  writeFileSync(join(bin, 'npm'), `#!/bin/sh\nln -s '${ROOT}/node_modules' node_modules\n`, { mode: 0o755 })
  // Its folder comes first there.
  symlinkSync(process.execPath, join(bin, 'node'))
  mkdirSync('/run/sshd', { recursive: true })

  const port = await freePort()
  let server: ReturnType<typeof spawn> | undefined
  async function disconnect() {
    const ending = server
    server = undefined
    if (!ending?.pid) return
    const exited = new Promise((resolve) => ending.once('exit', resolve))
    // Each connection is a child of the server; what they started has left its group.
    const { stdout: children } = spawnSync('pgrep', ['-P', String(ending.pid)], { encoding: 'utf8' })
    ending.kill()
    for (const pid of children.split('\n').filter(Boolean)) process.kill(Number(pid))
    await exited
  }
  async function listen({ newKey = false } = {}) {
    const config = join(folder, 'sshd_config')
    const lines = [
      `Port ${port}`,
      'ListenAddress 127.0.0.1',
      `HostKey ${join(keys, newKey ? 'other-host' : 'host')}`,
      `AuthorizedKeysFile ${join(keys, 'user.pub')}`,
      'PidFile none',
      'StrictModes no',
      'UsePAM no',
      'PasswordAuthentication no',
      'KbdInteractiveAuthentication no',
      'PermitRootLogin yes',
      `SetEnv HOME=${home} PATH=${bin}:${process.env.PATH}`,
    ]
    writeFileSync(config, lines.join('\n'))
    server = spawn(findProgram('sshd')!, ['-D', '-e', '-f', config], { stdio: 'ignore' })
    while (!(await answers(port))) await wait(50)
  }
  await listen()

  const path = join(home, 'bakery')
  mkdirSync(path)
  const checkout = checkoutAt(place, path)
  const end = async () => {
    await disconnect().catch(() => undefined)
    endFarHost(home)
    removePlace(place)
  }
  async function startEarlierHost() {
    const root = join(home, '.quorvane/host')
    const { build, pid } = readProcess(home)
    process.kill(pid)
    while (existsSync(join('/proc', String(pid)))) await wait(50)
    renameSync(join(root, build), join(root, 'earlier'))
    const about = join(root, 'earlier/package.json')
    writeFileSync(about, readFileSync(about, 'utf8').replace(/"version": "[^"]+"/, '"version": "0.0.9"'))
    const program = [join(root, 'earlier/dist/host/main.js'), '--no-open', '--port', '0']
    const child = spawn(process.execPath, [...program, '--data', join(home, '.local/share/quorvane')], {
      cwd: home,
      detached: true,
      stdio: 'ignore',
      env: { ...process.env, HOME: home, PATH: `${bin}:${process.env.PATH}` },
    })
    child.unref()
    writeFileSync(join(root, 'process.json'), JSON.stringify({ pid: child.pid, build: 'earlier' }))
  }
  const { username } = userInfo()
  return {
    target: `${username}@127.0.0.1`,
    port,
    identityFile: join(keys, 'user'),
    home,
    checkout,
    disconnect,
    listen,
    startEarlierHost,
    end,
  }
}

/** It outlives its connection on purpose, and so the test too. */
function endFarHost(home: string): void {
  try {
    process.kill(readProcess(home).pid)
  } catch {
    // None was started.
  }
}

const readProcess = (home: string) =>
  JSON.parse(readFileSync(join(home, '.quorvane/host/process.json'), 'utf8')) as {
    pid: number
    build: string
  }

async function freePort(): Promise<number> {
  const server = createServer()
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  const { port } = server.address() as AddressInfo
  await new Promise((resolve) => server.close(resolve))
  return port
}

const answers = (port: number) =>
  new Promise<boolean>((resolve) => {
    const socket = connect(port, '127.0.0.1', () => {
      socket.destroy()
      resolve(true)
    }).once('error', () => resolve(false))
  })
