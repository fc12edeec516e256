import { fork } from 'node:child_process'
import { join } from 'node:path'
import { createTestClient, type TestClient } from '../../host/testing/testClient.ts'
import manifest from '../../package.json' with { type: 'json' }
import { PAIRING_LINK_KEYS } from '../../renderer/contracts/wire/names.ts'
import type { TestBuild } from './testBuild.ts'

export type HostSetup = TestBuild & {
  dataDir: string
  env: NodeJS.ProcessEnv
  /** Where agents are looked for. */
  agentPath: string
  /** Given for a host with desktop windows. */
  chromiumPath?: string
  /** Gets what the host writes. */
  log: (text: string) => void
}

export type Host = {
  address: string
  /** A new one each time. */
  pairingLink(): string | Promise<string>
  close(signal?: NodeJS.Signals): Promise<void>
}

/** The built host as a process of its own, on a free port unless one is named. */
export async function runHost({ hostDir, env, log, ...options }: HostSetup, port = 0): Promise<Host> {
  const argument = JSON.stringify({ ...options, port, appVersion: manifest.version })
  const child = fork(join(hostDir, 'hostProgram.js'), [argument], { env, execArgv: [], silent: true })
  let output = ''
  for (const stream of [child.stdout, child.stderr]) {
    stream?.setEncoding('utf8').on('data', (text: string) => {
      output += text
      log(text)
    })
  }
  const exited = new Promise((resolve) => child.once('exit', resolve))
  const waiting: ((answer: string) => void)[] = []
  child
    .on('message', (answer: string) => waiting.shift()?.(answer))
    .on('error', (error) => log(error.message))
  const nextAnswer = () =>
    Promise.race([
      new Promise<string>((resolve) => waiting.push(resolve)),
      exited.then(() => Promise.reject(new Error(`The host has ended.\n${output}`))),
    ])

  return {
    address: await nextAnswer(),
    pairingLink() {
      child.send('link')
      return nextAnswer()
    },
    async close(signal) {
      child.kill(signal)
      const patience = setTimeout(() => child.kill('SIGKILL'), 15_000)
      await exited
      clearTimeout(patience)
    },
  }
}

export async function pairClient(host: Host): Promise<TestClient> {
  const { hash } = new URL(await host.pairingLink())
  return createTestClient(host.address, new URLSearchParams(hash.slice(1)).get(PAIRING_LINK_KEYS.token) ?? '')
}
