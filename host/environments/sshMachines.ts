import { mkdirSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { ignoreFailure } from '../../renderer/contracts/helpers/ignoreFailure.ts'
import type { ProcedurePayload } from '../../renderer/contracts/procedures/catalogue.ts'
import type { SshMachine } from '../../renderer/contracts/records/hosts/sshConnection.ts'
import { expandHome } from '../files/hostPath.ts'
import type { HostContext } from '../hostContext.ts'
import { HostError } from '../http/hostError.ts'
import { type FarHost, prepareFarHost, startFarHost, stopFarHost } from './farHost.ts'
import { trustHostKey } from './hostKeys.ts'
import type { SshTarget } from './ssh.ts'
import { openTunnel, type Tunnel } from './tunnel.ts'

const FIRST_RETRY_MS = 1000
const LONGEST_RETRY_MS = 30_000
/** The key may be locked only for a moment, but who is refused too often is shut out by some machines. */
const REFUSED_RETRY_MS = 5 * 60_000
/** Some keys have their owner asked at each use, who may have said no on purpose. */
export const MOST_REFUSALS = 6
const CHECK_MS = 30_000

export const knownHostsFile = (dataDir: string) => join(dataDir, 'ssh', 'known_hosts')

type Opened = { tunnel: Tunnel; host: FarHost }
type Machine = {
  to: SshTarget
  /** The newest, which may be lost by now. */
  tunnel?: Tunnel
  /** One attempt at a time: a second would install over the first there, and take its port here. */
  opening?: Promise<Opened>
  /** The host there goes on meanwhile. */
  preparing?: Promise<void>
}

/** The machines that this desktop reaches over SSH for its windows. */
export function createSshMachines({ dataDir, appVersion }: Pick<HostContext, 'dataDir' | 'appVersion'>) {
  const machines = new Map<string, Machine>()
  /** Installing there takes minutes, for which the end of this host doesn't wait. */
  const ending = new AbortController()
  const isKept = (machine: Machine) => [...machines.values()].includes(machine)

  function requireKept(machine: Machine): void {
    if (isKept(machine)) return
    throw new HostError(409, 'ssh_disconnected', `The connection to ${machine.to.target} was ended.`)
  }

  function open(machine: Machine): Promise<Opened> {
    return (machine.opening ??= openAnew(machine).finally(() => delete machine.opening))
  }

  async function replaceHost(machine: Machine): Promise<Opened> {
    machine.preparing ??= prepareFarHost(machine.to, ending.signal).finally(() => delete machine.preparing)
    await machine.preparing
    while (machine.opening) await machine.opening.catch(() => undefined)
    // The agents there go on when the user has removed it meanwhile.
    requireKept(machine)
    machine.opening = stopFarHost(machine.to)
      .then(() => openAnew(machine))
      .finally(() => delete machine.opening)
    return machine.opening
  }

  async function openAnew(machine: Machine): Promise<Opened> {
    const { to, tunnel: before } = machine
    const host = await startFarHost(to, { signal: ending.signal })
    const isSameHost = before?.isOpen && before.remotePort === host.port
    // After a change of network it takes `ssh` half a minute to notice that its connection is dead.
    if (isSameHost && (await before.answersSoon())) return { tunnel: before, host }
    before?.close()
    const tunnel = await openTunnel(to, host.port, before?.localPort)
    if (!isKept(machine)) tunnel.close()
    requireKept(machine)
    machine.tunnel = tunnel
    // A host that ends alone, or is updated from elsewhere, comes back at another port.
    const checks = setInterval(() => void tunnel.check(), CHECK_MS).unref()
    void tunnel.ended.then(() => clearInterval(checks))
    ignoreFailure(revive(machine, tunnel))
    return { tunnel, host }
  }

  /** Clients look for their host where it was, so a lost connection comes back there by itself. */
  async function revive(machine: Machine, lost: Tunnel): Promise<void> {
    await lost.ended
    const isWanted = () => isKept(machine) && machine.tunnel === lost
    let delay = FIRST_RETRY_MS
    let refusals = 0
    while (isWanted()) {
      await wait(delay, undefined, { ref: false })
      if (!isWanted()) return
      delay = Math.min(delay * 2, LONGEST_RETRY_MS)
      await open(machine).catch((error: unknown) => {
        const code = error instanceof HostError ? error.code : ''
        // Nothing but the user can change that.
        if (code === 'ssh_host_key_refused') throw error
        if (code !== 'ssh_login_refused') return
        if (++refusals > MOST_REFUSALS) throw error
        delay = REFUSED_RETRY_MS
      })
    }
  }

  return {
    async connect({
      connection,
      issuePairingCredential,
      replacesHost = false,
    }: ProcedurePayload<'sshConnect'>): Promise<SshMachine> {
      const { id: connectionId, target, port, identityFile, authentication, hostKeyFingerprint } = connection
      if (authentication === 'password') {
        throw new HostError(422, 'ssh_password', 'Use an SSH key: passwords are neither asked for nor kept.')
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
      const machine: Machine = Object.assign(machines.get(connectionId) ?? {}, { to })
      machines.set(connectionId, machine)
      const opened = replacesHost ? replaceHost(machine) : open(machine)
      const { tunnel, host } = await opened.catch((error: unknown) => {
        // One that was never reached does not come back by itself.
        if (!machine.tunnel && machines.get(connectionId) === machine) machines.delete(connectionId)
        throw error
      })
      return {
        connectionId,
        endpoint: `http://127.0.0.1:${tunnel.localPort}`,
        remotePort: tunnel.remotePort,
        ...(issuePairingCredential && { pairingCredential: host.credential }),
        ...(host.otherVersion && { versions: { running: host.otherVersion, own: appVersion } }),
      }
    },

    /** The host there goes on with its agents. */
    disconnect(connectionId: string): void {
      machines.get(connectionId)?.tunnel?.close()
      machines.delete(connectionId)
    },

    close(): void {
      ending.abort()
      for (const { tunnel } of machines.values()) tunnel?.close()
      machines.clear()
    },
  }
}
