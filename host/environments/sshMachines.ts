import { mkdirSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { ignoreFailure } from '../../renderer/contracts/helpers/ignoreFailure.ts'
import type { ProcedurePayload } from '../../renderer/contracts/procedures/catalogue.ts'
import type { SshMachine } from '../../renderer/contracts/records/hosts/sshConnection.ts'
import { expandHome } from '../files/hostPath.ts'
import type { HostContext } from '../hostContext.ts'
import { HostError } from '../http/hostError.ts'
import { type RemoteHost, prepareRemoteHost, startRemoteHost, stopRemoteHost } from './remoteHost.ts'
import { trustHostKey } from './hostKeys.ts'
import type { SshTarget } from './ssh.ts'
import { openTunnel, type Tunnel } from './tunnel.ts'

const FIRST_RETRY_MS = 1000
const LONGEST_RETRY_MS = 30_000
/**
 * The pause after a refused login. The key may be locked only briefly, but some machines block clients after
 * too many refusals.
 */
const REFUSED_RETRY_MS = 5 * 60_000
/**
 * After more refused logins than this, the machine isn't retried automatically: some keys ask their owner to
 * approve each use, and the owner may have refused on purpose.
 */
export const MOST_REFUSALS = 6
/**
 * How much each error counts towards `MOST_REFUSALS`. Errors that aren't listed, such as a lost network, can
 * be retried at once. A host that doesn't start may do so tomorrow, so that counts as 0. But it is retried
 * rarely, because each attempt may install the host again.
 */
const REFUSALS: Partial<Record<string, number>> = {
  ssh_host_key_refused: Infinity,
  ssh_login_refused: 1,
  ssh_forwarding_refused: 1,
  far_host_failed: 0,
}
const CHECK_MS = 30_000

export const knownHostsFile = (dataDir: string) => join(dataDir, 'ssh', 'known_hosts')

type Opened = { tunnel: Tunnel; host: RemoteHost }
type Refusal = { error: unknown; weight: number; at: number }
type Machine = {
  id: string
  to: SshTarget
  /** The newest connection, whose tunnel may be lost by now. */
  last?: Opened
  /**
   * The running attempt to connect. A second one would overwrite the files that the first installs on the
   * remote machine, and take its local port.
   */
  opening?: Promise<Opened>
  /**
   * The running installation of a new build of the remote host. The old build keeps running until that is
   * done.
   */
  preparing?: Promise<void>
}

/** The machines that this desktop reaches over SSH for its windows. */
export function createSshMachines({ dataDir, appVersion }: Pick<HostContext, 'dataDir' | 'appVersion'>) {
  const machines = new Map<string, Machine>()
  /**
   * The latest refusal of each machine (see `REFUSALS`), by the machine's id. Machines that were never
   * reached are included, because windows keep trying to reach them.
   */
  const refusals = new Map<string, Refusal>()
  /** Aborts running installations on remote machines when this host stops, because they can take minutes. */
  const ending = new AbortController()
  const isKept = (machine: Machine) => [...machines.values()].includes(machine)

  function requireKept(machine: Machine): void {
    if (isKept(machine)) return
    throw new HostError(409, 'ssh_disconnected', `The connection to ${machine.to.target} was ended.`)
  }

  function noteRefusal({ id }: Machine, error: unknown): void {
    const weight = error instanceof HostError ? REFUSALS[error.code] : undefined
    if (weight === undefined || !machines.has(id)) return
    refusals.set(id, { error, weight: (refusals.get(id)?.weight ?? 0) + weight, at: Date.now() })
  }

  /**
   * Returns the existing connection if it still works. This spares the user a new login, which they might
   * have to confirm with a touch or a PIN.
   */
  async function findStanding({ opening, last }: Machine): Promise<Opened | undefined> {
    if (opening || !last?.tunnel.isOpen) return undefined
    return (await last.tunnel.isResponsive()) ? last : undefined
  }

  function open(machine: Machine): Promise<Opened> {
    return (machine.opening ??= openAnew(machine).finally(() => delete machine.opening))
  }

  async function replaceHost(machine: Machine): Promise<Opened> {
    machine.preparing ??= prepareRemoteHost(machine.to, ending.signal).finally(() => delete machine.preparing)
    await machine.preparing
    while (machine.opening) await machine.opening.catch(() => undefined)
    // If the user has removed the machine while the new build was being installed there, this throws, so that
    // the old host and its agents go on.
    requireKept(machine)
    machine.opening = stopRemoteHost(machine.to)
      .then(() => openAnew(machine))
      .finally(() => delete machine.opening)
    return machine.opening
  }

  async function openAnew(machine: Machine): Promise<Opened> {
    try {
      const opened = await reach(machine)
      refusals.delete(machine.id)
      return opened
    } catch (error) {
      noteRefusal(machine, error)
      throw error
    }
  }

  async function reach(machine: Machine): Promise<Opened> {
    const { to } = machine
    const before = machine.last?.tunnel
    const host = await startRemoteHost(to, { signal: ending.signal })
    const isSameHost = before?.isOpen && before.remotePort === host.port
    // After a change of network, `ssh` takes half a minute to notice that its connection is dead. So keep the
    // connection only if the host still answers through it.
    if (isSameHost && (await before.isResponsive())) return (machine.last = { tunnel: before, host })
    before?.close()
    const tunnel = await openTunnel(to, host.port, before?.localPort)
    if (!isKept(machine)) tunnel.close()
    requireKept(machine)
    machine.last = { tunnel, host }
    // A host that restarts by itself, or is updated from elsewhere, gets another port. Check regularly
    // whether the tunnel still leads to the host.
    const checks = setInterval(() => void tunnel.check(), CHECK_MS).unref()
    void tunnel.ended.then(() => clearInterval(checks))
    ignoreFailure(revive(machine, tunnel))
    return machine.last
  }

  /** Reopens a lost connection at the same local port, where clients look for their host. */
  async function revive(machine: Machine, lost: Tunnel): Promise<void> {
    await lost.ended
    const isWanted = () => isKept(machine) && machine.last?.tunnel === lost
    let delay = FIRST_RETRY_MS
    while (isWanted()) {
      await wait(delay, undefined, { ref: false })
      if (!isWanted()) return
      delay = Math.min(delay * 2, LONGEST_RETRY_MS)
      await open(machine).catch(() => undefined)
      const refusal = refusals.get(machine.id)
      if (!refusal) continue
      if (refusal.weight > MOST_REFUSALS) return
      delay = REFUSED_RETRY_MS
    }
  }

  async function attempt(
    machine: Machine,
    { replacesHost, isAutomatic }: { replacesHost: boolean; isAutomatic: boolean },
  ): Promise<Opened> {
    const refusal = refusals.get(machine.id)
    if (refusal && isAutomatic && !isDue(refusal)) throw refusal.error
    // The user has started this attempt, and can unlock the SSH key. So start counting the machine's refusals
    // again.
    if (!isAutomatic) refusals.delete(machine.id)
    return replacesHost ? replaceHost(machine) : open(machine)
  }

  return {
    async connect({
      connection,
      issuePairingCredential,
      replacesHost = false,
      isAutomatic = false,
    }: ProcedurePayload<'sshConnect'>): Promise<SshMachine> {
      const { id: connectionId, target, port, identityFile, authentication, hostKeyFingerprint } = connection
      if (authentication === 'password') {
        throw new HostError(422, 'ssh_password', "Use an SSH key. Passwords aren't supported.")
      }
      const to: SshTarget = {
        target,
        port,
        identityFile: identityFile && expandHome(identityFile),
        knownHosts: knownHostsFile(dataDir),
        alsoKnown: '~/.ssh/known_hosts',
        acceptsNewKey: hostKeyFingerprint === undefined,
      }
      mkdirSync(dirname(to.knownHosts), { recursive: true, mode: 0o700 })
      if (hostKeyFingerprint !== undefined) await trustHostKey(to, hostKeyFingerprint)
      const machine: Machine = Object.assign(machines.get(connectionId) ?? {}, { id: connectionId, to })
      machines.set(connectionId, machine)
      const standing = replacesHost || issuePairingCredential ? undefined : await findStanding(machine)
      const { tunnel, host } =
        standing ??
        (await attempt(machine, { replacesHost, isAutomatic }).catch((error: unknown) => {
          // The host itself only reconnects to machines that it has reached before, so forget this one.
          if (!machine.last && machines.get(connectionId) === machine) machines.delete(connectionId)
          throw error
        }))
      return {
        connectionId,
        endpoint: `http://127.0.0.1:${tunnel.localPort}`,
        remotePort: tunnel.remotePort,
        ...(issuePairingCredential && { pairingCredential: host.credential }),
        ...(host.otherVersion && { versions: { running: host.otherVersion, own: appVersion } }),
      }
    },

    /** Closes the connection. The remote host and its agents go on. */
    disconnect(connectionId: string): void {
      machines.get(connectionId)?.last?.tunnel.close()
      machines.delete(connectionId)
      refusals.delete(connectionId)
    },

    close(): void {
      ending.abort()
      for (const { last } of machines.values()) last?.tunnel.close()
      machines.clear()
    },
  }
}

const isDue = ({ weight, at }: Refusal) => weight <= MOST_REFUSALS && Date.now() - at >= REFUSED_RETRY_MS
