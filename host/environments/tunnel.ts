import { createServer, type AddressInfo } from 'node:net'
import { setTimeout as wait } from 'node:timers/promises'
import { DISCOVERY_PATH } from '../../renderer/contracts/wire/names.ts'
import { endGroup, endWithHost } from '../processGroup.ts'
import { explainMissing, explainSshFailure, sshArguments, type SshTarget, startSsh } from './ssh.ts'

/** A port of this machine that leads to one of the far machine, for as long as the connection stands. */
export type Tunnel = {
  readonly localPort: number
  readonly remotePort: number
  readonly isOpen: boolean
  /** Resolves with the reason once the connection is gone. */
  readonly ended: Promise<Error>
  close(): void
}

const OPEN_LIMIT_MS = 30_000

/** The same local port again keeps the address that clients know. */
export async function openTunnel(to: SshTarget, remotePort: number, wantedPort?: number): Promise<Tunnel> {
  const localPort = await freePort(wantedPort)
  const forward = `127.0.0.1:${localPort}:127.0.0.1:${remotePort}`
  const options = { ExitOnForwardFailure: 'yes' }
  const child = startSsh(sshArguments(to, options, ['-N', '-L', forward]))
  endWithHost(child)
  let errors = ''
  child.stderr?.on('data', (chunk: Buffer) => {
    errors = (errors + chunk.toString('utf8')).slice(-4000)
  })
  let isOpen = true
  const ended = new Promise<Error>((resolve) => {
    child.once('error', (error) => resolve(explainMissing(error) as Error))
    child.once('close', () => resolve(explainSshFailure(to.target, errors)))
  }).then((reason) => {
    isOpen = false
    endGroup(child)
    return reason
  })
  const tunnel: Tunnel = {
    localPort,
    remotePort,
    get isOpen() {
      return isOpen
    },
    ended,
    close: () => endGroup(child),
  }
  const limit = Date.now() + OPEN_LIMIT_MS
  while (!(await answers(localPort))) {
    if (!isOpen) throw await ended
    if (Date.now() > limit) {
      tunnel.close()
      throw explainSshFailure(to.target, 'The host there does not answer.')
    }
    await wait(100)
  }
  return tunnel
}

async function answers(port: number): Promise<boolean> {
  const question = fetch(`http://127.0.0.1:${port}${DISCOVERY_PATH}`, { signal: AbortSignal.timeout(5000) })
  return question.then(
    (answer) => answer.ok,
    () => false,
  )
}

async function freePort(wanted = 0): Promise<number> {
  const server = createServer()
  const port = await new Promise<number | undefined>((resolve) => {
    server.once('error', () => resolve(undefined))
    server.listen(wanted, '127.0.0.1', () => resolve((server.address() as AddressInfo).port))
  })
  if (port === undefined) return freePort()
  await new Promise((resolve) => server.close(resolve))
  return port
}
