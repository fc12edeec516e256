import { mkdir } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { ignoreFailure } from '../../renderer/contracts/helpers/ignoreFailure.ts'
import type { ProcedurePayload } from '../../renderer/contracts/procedures/catalogue.ts'
import type { SshMachine } from '../../renderer/contracts/records/hosts/sshConnection.ts'
import { expandHome } from '../files/hostPath.ts'
import { HostError } from '../http/hostError.ts'
import { startFarHost } from './farHost.ts'
import { trustHostKey } from './hostKeys.ts'
import type { SshTarget } from './ssh.ts'
import { openTunnel, type Tunnel } from './tunnel.ts'

const FIRST_RETRY_MS = 1000
const LONGEST_RETRY_MS = 30_000
const FINAL = new Set(['ssh_host_key_refused', 'ssh_login_refused'])

export const knownHostsFile = (dataDir: string) => join(dataDir, 'ssh', 'known_hosts')

/** The machines that this desktop reaches over SSH for its windows. */
export function createSshMachines(dataDir: string) {
  const tunnels = new Map<string, Promise<Tunnel>>()
  /** Installing there takes minutes, for which the end of this host doesn't wait. */
  const ending = new AbortController()

  async function open(
    to: SshTarget,
    last: Promise<Tunnel> | undefined,
  ): Promise<{ tunnel: Tunnel; credential: string }> {
    const before = await last?.catch(() => undefined)
    const { port, credential } = await startFarHost(to, { signal: ending.signal })
    if (before?.isOpen && before.remotePort === port) return { tunnel: before, credential }
    before?.close()
    return { tunnel: await openTunnel(to, port, before?.localPort), credential }
  }

  /** Clients look for their host where it was, so a lost connection comes back there by itself. */
  async function revive(connectionId: string, to: SshTarget, lost: Promise<Tunnel>): Promise<void> {
    const { ended } = await lost
    await ended
    const isWanted = () => tunnels.get(connectionId) === lost
    for (let delay = FIRST_RETRY_MS; isWanted(); delay = Math.min(delay * 2, LONGEST_RETRY_MS)) {
      await wait(delay, undefined, { ref: false })
      if (!isWanted()) return
      const opened = await open(to, lost).catch((error: unknown) => {
        // Nothing but the user can change these.
        if (error instanceof HostError && FINAL.has(error.code)) throw error
      })
      if (!opened) continue
      if (!isWanted()) return opened.tunnel.close()
      const back = Promise.resolve(opened.tunnel)
      tunnels.set(connectionId, back)
      return revive(connectionId, to, back)
    }
  }

  return {
    async connect({
      connection,
      issuePairingCredential,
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
      await mkdir(dirname(to.knownHosts), { recursive: true, mode: 0o700 })
      if (hostKeyFingerprint !== undefined) await trustHostKey(to, hostKeyFingerprint)
      const last = tunnels.get(connectionId)
      const opening = open(to, last)
      const tunnel = opening.then((opened) => opened.tunnel)
      // Its failure is the opening's.
      ignoreFailure(tunnel)
      tunnels.set(connectionId, tunnel)
      const { credential } = await opening.catch((error: unknown) => {
        // The one before may still stand, and must be known to be closed some day.
        if (tunnels.get(connectionId) === tunnel) {
          if (last) tunnels.set(connectionId, last)
          else tunnels.delete(connectionId)
        }
        throw error
      })
      ignoreFailure(revive(connectionId, to, tunnel))
      const { localPort, remotePort } = await tunnel
      return {
        connectionId,
        endpoint: `http://127.0.0.1:${localPort}`,
        remotePort,
        ...(issuePairingCredential && { pairingCredential: credential }),
      }
    },

    /** The host there goes on with its agents. */
    async disconnect(connectionId: string): Promise<void> {
      const tunnel = tunnels.get(connectionId)
      tunnels.delete(connectionId)
      await tunnel?.then(
        (open) => open.close(),
        () => undefined,
      )
    },

    async close(): Promise<void> {
      ending.abort()
      const open = await Promise.allSettled(tunnels.values())
      for (const each of open) if (each.status === 'fulfilled') each.value.close()
    },
  }
}
