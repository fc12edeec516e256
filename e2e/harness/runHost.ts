import { fork } from 'node:child_process'
import { join } from 'node:path'
import { createTestClient, type TestClient } from '../../host/testing/testClient.ts'
import manifest from '../../package.json' with { type: 'json' }
import { PAIRING_LINK_KEYS } from '../../renderer/contracts/wire/names.ts'
import type { TestBuild } from './testBuild.ts'

export type HostSetup = TestBuild & {
  dataDir: string
  env: NodeJS.ProcessEnv
  /** The folder in which the host looks for agents. */
  agentPath: string
  /** Set only for a host that opens desktop windows. */
  chromiumPath?: string
  /**
   * Opens the host to other machines. Its pairing links then lead to its encrypted address, which has a
   * certificate that the host has signed itself.
   */
  isOnNetwork?: boolean
  /** Called with everything that the host prints. */
  log: (text: string) => void
}

export type Host = {
  address: string
  /** Returns a new link on each call. */
  pairingLink(): string | Promise<string>
  close(signal?: NodeJS.Signals): Promise<void>
}

/** Starts the built host as a separate process, on a free port by default. */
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
