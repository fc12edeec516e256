import { execFileSync, spawn, spawnSync } from 'node:child_process'
import {
  chmodSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { type AddressInfo, connect, createServer } from 'node:net'
import { tmpdir, userInfo } from 'node:os'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { findProgram } from '../../bin/programs.mjs'
import { ROOT } from '../harness/testBuild.ts'
import { checkoutAt, type Checkout, emptyPlace, removePlace } from './place.ts'
import { installClaudeAlone } from './standInAgent.ts'

export const hasSshServer = findProgram('sshd') !== undefined

/** A simulated remote machine: a separate home folder behind a real SSH server on loopback. */
export type SshMachine = {
  target: string
  port: number
  identityFile: string
  home: string
  checkout: Checkout
  /** Closes every connection. Programs that were started over them keep running. */
  disconnect(): Promise<void>
  /** Accepts connections again. `newKey` changes the host key, as if this were a different machine. */
  listen(options?: { newKey?: boolean }): Promise<void>
  /** Restarts the machine's Quorvane host with a lower version number, as if it were an earlier version. */
  startEarlierHost(): Promise<void>
  end(): Promise<void>
}

/** Calls `work` with a simulated remote machine, and ends the machine and its host afterwards. */
export async function withSshMachine(work: (machine: SshMachine) => Promise<void>): Promise<void> {
  const machine = await startSshMachine()
  await work(machine).finally(machine.end)
}

export async function startSshMachine(): Promise<SshMachine> {
  const place = emptyPlace({ hostname: 'mill' })
  const { folder, home, bin, env } = place
  // The user's key is read on this machine, which can't open the folder of the other one.
  const keys = mkdtempSync(join(tmpdir(), 'quorvane-keys-'))
  const makeKey = (name: string) =>
    execFileSync('ssh-keygen', ['-q', '-t', 'ed25519', '-N', '', '-f', join(keys, name)], { stdio: 'ignore' })
  makeKey('host')
  makeKey('other-host')
  makeKey('user')
  chmodSync(folder, 0o755)
  // A fake `npm install` that links the packages from here, so that tests never download them.
  writeFileSync(join(bin, 'npm'), `#!/bin/sh\nln -s '${ROOT}/node_modules' node_modules\n`, { mode: 0o755 })
  // The machine's PATH starts with `bin`, so it uses the same Node.js as the tests.
  symlinkSync(process.execPath, join(bin, 'node'))
  // New threads prefer Claude to the practice agent if it is installed. Some developers have it, so always
  // install it, to make the tests the same everywhere.
  installClaudeAlone({ bin })
  mkdirSync('/run/sshd', { recursive: true })

  const port = await freePort()
  let server: ReturnType<typeof spawn> | undefined
  async function disconnect() {
    const ending = server
    server = undefined
    if (!ending?.pid) return
    const exited = new Promise((resolve) => ending.once('exit', resolve))
    // Open connections are child processes of the SSH server, and would outlive it. Programs that were started
    // over a connection aren't its children, so they keep running.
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
      `SetEnv HOME=${home} PATH=${env.PATH} NODE_OPTIONS=${env.NODE_OPTIONS}`,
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
    rmSync(keys, { recursive: true })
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
      env,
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

/** Ends the host on the simulated remote machine, because it keeps running when its SSH connection closes. */
function endFarHost(home: string): void {
  try {
    process.kill(readProcess(home).pid)
  } catch {
    // Ignore the error: the test has not started a host on the remote machine.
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
