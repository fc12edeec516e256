import { once } from 'node:events'
import { existsSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { DISCOVERY_PATH } from '../../renderer/contracts/wire/names.ts'
import { HostError } from '../http/hostError.ts'
import { freePort } from '../ports/freePort.ts'
import { endGroup, endWithHost } from '../processGroup.ts'
import { explainMissing, explainSshFailure, sshArguments, type SshTarget, startSsh } from './ssh.ts'

/** Forwards a port of this machine to one of the remote machine, for as long as the connection lasts. */
export type Tunnel = {
  readonly localPort: number
  readonly remotePort: number
  readonly isOpen: boolean
  /** Resolves with the reason when the connection has ended. */
  readonly ended: Promise<Error>
  close(): void
  /** Closes the tunnel if nothing listens at its other end: a restarted host has another port. */
  check(): Promise<void>
  /** Whether the host answers through the tunnel within a short time. */
  isResponsive(): Promise<boolean>
}

const OPEN_LIMIT_MS = 30_000
const PATIENCE_MS = 5000
const SOON_MS = 2000
const LOOK_MS = 5000
/**
 * If a regular check comes this long after the last one, the machine has slept: load alone never delays it so
 * much.
 */
const ASLEEP_MS = 15_000
/** How long Wi-Fi may take to reconnect after the machine has slept. */
const NETWORK_MS = 10_000

/**
 * Opens a tunnel, if possible at the local port `wantedPort`, so that clients can keep using the same
 * address.
 */
export async function openTunnel(to: SshTarget, remotePort: number, wantedPort?: number): Promise<Tunnel> {
  let localPort = await freePort(wantedPort)
  const forward = () => `127.0.0.1:${localPort}:127.0.0.1:${remotePort}`
  const control = canBeControlled ? controlPlace() : undefined
  // `ssh` reports only at this level that the machine forbids forwarding.
  const LogLevel = 'INFO'
  const options: Record<string, string> = control
    ? {
        LogLevel,
        ClearAllForwardings: 'yes',
        ControlMaster: 'yes',
        ControlPath: `"${control.replaceAll('%', '%%')}"`,
      }
    : { LogLevel, ExitOnForwardFailure: 'no' }
  const child = startSsh(sshArguments(to, options, control ? ['-N'] : ['-N', '-L', forward()]))
  endWithHost(child)
  let errors = ''
  child.stderr?.on('data', (chunk: Buffer) => {
    errors = (errors + chunk.toString('utf8')).slice(-4000)
  })
  // Removes the folder of the control socket. Called as early as possible, because a host that is killed
  // can't remove it.
  const forgetControl = () => control && rmSync(dirname(control), { recursive: true, force: true })
  let isOpen = true
  const ended = new Promise<Error>((resolve) => {
    child.once('error', (error) => resolve(explainMissing(error) as Error))
    child.once('close', () => resolve(explainSshFailure(to, errors)))
  }).then((reason) => {
    isOpen = false
    endGroup(child)
    forgetControl()
    return reason
  })
  const tunnel: Tunnel = {
    get localPort() {
      return localPort
    },
    remotePort,
    get isOpen() {
      return isOpen
    },
    ended,
    close: () => endGroup(child),
    async check() {
      if (!isOpen || !(await isDeserted(localPort))) return
      endGroup(child)
      await ended
    },
    isResponsive: () => answers(localPort, SOON_MS),
  }
  void ended.then(
    onWaking(async () => {
      if (await answers(localPort)) return
      setTimeout(async () => {
        if (isOpen && !(await answers(localPort))) endGroup(child)
      }, NETWORK_MS).unref()
    }),
  )
  const limit = Date.now() + OPEN_LIMIT_MS
  let isForwarded = !control
  while (!isForwarded || !(await answers(localPort))) {
    if (control && !isForwarded && existsSync(control)) {
      isForwarded = await addForward(control, forward(), to.target)
      if (isForwarded) forgetControl()
      // Another program may have taken the port since it was chosen, so choose a free one again.
      else localPort = await freePort(localPort, 1)
    }
    if (!isOpen) throw await ended
    if (/open failed: administratively prohibited/i.test(errors)) {
      tunnel.close()
      throw new HostError(
        502,
        'ssh_forwarding_refused',
        `${to.target} doesn't let this account forward ports, which the connection to its host needs. Allow it there (AllowTcpForwarding in sshd_config), then connect again.`,
      )
    }
    if (Date.now() > limit) {
      tunnel.close()
      throw explainSshFailure(to, "The host there isn't responding.")
    }
    await wait(100)
  }
  return tunnel
}

/**
 * Calls `act` when this machine wakes up. Most connections die during sleep, which `ssh` notices only half a
 * minute later. Returns a function that stops this.
 */
function onWaking(act: () => Promise<void>): () => void {
  let lookedAt = Date.now()
  const looks = setInterval(() => {
    const passedMs = Date.now() - lookedAt
    lookedAt = Date.now()
    if (passedMs > ASLEEP_MS) void act()
  }, LOOK_MS).unref()
  return () => clearInterval(looks)
}

/**
 * Forwards our port over the connection after it was opened. It was opened with an option that clears all
 * forwards, because the user's own settings may forward ports that are meant for a terminal. The option would
 * have cleared our forward, too.
 */
async function addForward(control: string, forward: string, target: string): Promise<boolean> {
  const child = startSsh(['-F', 'none', '-S', control, '-O', 'forward', '-L', forward, '--', target])
  const [exitCode] = (await once(child, 'close')) as [number | null]
  return exitCode === 0
}

/**
 * Whether a running `ssh` can be told to forward a port. It can't on Windows, so our port is forwarded from
 * the start of the connection there. The forwards in the user's own settings are then opened as well.
 */
const canBeControlled = process.platform !== 'win32'

/** Returns a socket path in a folder that only this account may enter. Such a path must be short. */
const controlPlace = () => join(mkdtempSync(join(tmpdir(), 'quorvane-')), 'ssh')

const ask = (port: number, patienceMs = PATIENCE_MS) =>
  fetch(`http://127.0.0.1:${port}${DISCOVERY_PATH}`, { signal: AbortSignal.timeout(patienceMs) })

const answers = (port: number, patienceMs?: number): Promise<boolean> =>
  ask(port, patienceMs).then(
    (answer) => answer.ok,
    () => false,
  )

/**
 * Whether nothing listens at the remote end of the tunnel that begins at this port. Returns false after a
 * timeout, because a slow host may only be busy.
 */
const isDeserted = (port: number): Promise<boolean> =>
  ask(port).then(
    () => false,
    (error: unknown) => !(error instanceof Error && error.name === 'TimeoutError'),
  )
