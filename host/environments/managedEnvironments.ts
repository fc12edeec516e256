import { randomUUID } from 'node:crypto'
import { rm } from 'node:fs/promises'
import { existsSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import * as z from 'zod'
import type {
  EnvironmentCreate,
  EnvironmentPairing,
  EnvironmentUpdate,
  ManagedEnvironment,
} from '../../renderer/contracts/records/hosts/managedEnvironment.ts'
import { DISCOVERY_PATH } from '../../renderer/contracts/wire/names.ts'
import type { Scope } from '../../renderer/contracts/wire/scopes.ts'
import { expandHome } from '../files/hostPath.ts'
import type { HostContext } from '../hostContext.ts'
import { HostError, notFound } from '../http/hostError.ts'
import { readHostValue, writeHostValue } from '../store/hostValues.ts'
import { prepareRemoteHost, startRemoteHost, stopRemoteHost } from './remoteHost.ts'
import { probeHostKey, trustHostKey } from './hostKeys.ts'
import type { SshTarget } from './ssh.ts'
import { MOST_REFUSALS } from './sshMachines.ts'
import { openTunnel, type Tunnel } from './tunnel.ts'

type Stored = Pick<ManagedEnvironment, 'environmentId' | 'label' | 'target' | 'desired'> & {
  revision: number
  port?: number
  /** The path of the SSH key file on this machine. */
  credentialRef?: string
  /**
   * The id of the remote host. If another id answers, it is another machine, which only the user can accept.
   */
  childDesktopId?: string
}

type Live = {
  state: string
  lastError?: { message: string }
  isObserved?: boolean
  tunnel?: Tunnel
  /** The version of the remote host, if it runs another build than this one. */
  otherVersion?: string | undefined
  /**
   * Aborted when the user disconnects, which ends the running attempt to connect and all automatic retries.
   */
  attempt?: AbortController
  /** The running attempt to connect. Installing the host takes minutes, so simultaneous callers share it. */
  opening?: Promise<boolean>
}

const STORED_AS = 'environments'
const FIRST_RETRY_MS = 1000
const LONGEST_RETRY_MS = 60_000
/**
 * The pause after errors that must not be retried often. If the remote host doesn't start, each attempt may
 * install it again. If the machine refuses the login, the SSH key may only be locked for a moment, but some
 * machines block clients after too many attempts.
 */
const SELDOM_RETRY_MS = 5 * 60_000
/**
 * The longest pause between attempts to connect to a machine that needs repair. That may take days, so
 * frequent attempts are useless, and the user can connect by hand afterwards.
 */
const LONGEST_REPAIR_MS = 6 * 60 * 60_000

const STATES: Partial<Record<string, string>> = {
  ssh_host_key_refused: 'hostkey-mismatch',
  ssh_login_refused: 'credential-missing',
  environment_identity_changed: 'identity-changed',
  ssh_forwarding_refused: 'needs-repair',
  far_host_failed: 'needs-repair',
}
/** States that only the user can resolve, so the host stops trying to connect. */
const FINAL_STATES = new Set(['hostkey-mismatch', 'identity-changed'])

/** The machines that this host connects to for its clients, and keeps connected. */
export function createManagedEnvironments({ store, dataDir, log, appVersion }: HostContext) {
  const live = new Map<string, Live>()
  const connecting = new Map<string, Promise<ManagedEnvironment>>()
  const readAll = () => readHostValue<Stored[]>(store, STORED_AS) ?? []
  const writeAll = (all: readonly Stored[]) => writeHostValue(store, STORED_AS, all)
  const liveOf = (id: string): Live => live.get(id) ?? { state: 'disconnected' }
  const note = (id: string, patch: Partial<Live>) => live.set(id, { ...liveOf(id), ...patch })

  function find(id: string): Stored {
    const found = readAll().find(({ environmentId }) => environmentId === id)
    if (!found) throw notFound('This environment no longer exists.')
    return found
  }

  function requireRevision(id: string, expected: unknown): Stored {
    const found = find(id)
    if (found.revision === expected) return found
    throw new HostError(
      409,
      'environment_changed',
      'Somebody else has changed this environment. Reload it first.',
    )
  }

  function change(id: string, patch: Partial<Stored>): Stored {
    const { revision } = find(id)
    const changed = { ...find(id), ...patch, revision: revision + 1 }
    writeAll(readAll().map((each) => (each.environmentId === id ? changed : each)))
    return changed
  }

  /** Each environment has its own file. Deleting the environment thus also removes its trusted key. */
  const knownHosts = (id: string) => join(dataDir, 'ssh', 'environments', id, 'known_hosts')

  function sshTarget({ environmentId, target, port, credentialRef }: Stored): SshTarget {
    const identityFile = credentialRef && expandHome(credentialRef)
    return { target, port, identityFile, knownHosts: knownHosts(environmentId) }
  }

  function describe(stored: Stored): ManagedEnvironment {
    const { childDesktopId: _id, ...record } = stored
    const { state, lastError, isObserved, otherVersion } = liveOf(stored.environmentId)
    const isPinned = existsSync(knownHosts(stored.environmentId))
    const trust = { state: isPinned ? 'pinned' : isObserved ? 'observed' : 'unknown' }
    const versions = otherVersion && state === 'connected' && { running: otherVersion, own: appVersion }
    return { ...record, state, trust, ...(lastError && { lastError }), ...(versions && { versions }) }
  }

  /**
   * Connects to a remote machine, and returns whether that succeeded. If not, the machine's record contains
   * the reason.
   */
  function open(id: string, signal: AbortSignal): Promise<boolean> {
    const opening = openTo(id, signal)
      .then(
        () => true,
        (error: unknown) => {
          if (!signal.aborted) noteFailure(id, error)
          return false
        },
      )
      .finally(() => {
        if (liveOf(id).opening === opening) note(id, { opening: undefined })
      })
    note(id, { opening })
    return opening
  }

  async function openTo(id: string, signal: AbortSignal): Promise<void> {
    const stored = find(id)
    const before = liveOf(id).tunnel
    const { port, otherVersion } = await startRemoteHost(sshTarget(stored), { signal })
    const tunnel = await openTunnel(sshTarget(stored), port, before?.localPort)
    try {
      const childDesktopId = await readIdentity(tunnel, signal)
      signal.throwIfAborted()
      if (stored.childDesktopId && stored.childDesktopId !== childDesktopId) {
        throw new HostError(
          409,
          'environment_identity_changed',
          'A different host is running on that machine now.',
        )
      }
      if (!stored.childDesktopId) change(id, { childDesktopId })
    } catch (error) {
      tunnel.close()
      throw error
    }
    note(id, { state: 'connected', tunnel, otherVersion, lastError: undefined })
    void tunnel.ended.then(() => {
      if (signal.aborted || liveOf(id).tunnel !== tunnel) return
      note(id, { state: 'connecting' })
      void keepTrying(id, signal)
    })
  }

  async function keepTrying(id: string, signal: AbortSignal, firstDelay = FIRST_RETRY_MS): Promise<void> {
    let refusals = 0
    for (let delay = firstDelay; !signal.aborted; delay = delayAfter(id, delay)) {
      await pause(delay, signal)
      if (signal.aborted || (await open(id, signal)) || FINAL_STATES.has(liveOf(id).state)) return
      if (liveOf(id).state === 'credential-missing' && ++refusals > MOST_REFUSALS) return
    }
  }

  function delayAfter(id: string, delay: number): number {
    const { state } = liveOf(id)
    if (state === 'credential-missing') return SELDOM_RETRY_MS
    const [shortest, longest] =
      state === 'needs-repair' ? [SELDOM_RETRY_MS, LONGEST_REPAIR_MS] : [FIRST_RETRY_MS, LONGEST_RETRY_MS]
    return Math.min(Math.max(delay * 2, shortest), longest)
  }

  function noteFailure(id: string, error: unknown): void {
    const code = error instanceof HostError ? error.code : ''
    const message = error instanceof HostError ? error.message : 'The connection failed.'
    if (!(error instanceof HostError)) log('environments', String(error))
    note(id, { state: STATES[code] ?? 'error', lastError: { message } })
  }

  /**
   * Connects to a remote machine, and returns its record, which contains the reason if that fails. The first
   * connection takes minutes, so simultaneous callers share one attempt instead of aborting it.
   */
  function connect(id: string): Promise<ManagedEnvironment> {
    const running = connecting.get(id)
    if (running) return running
    const attempt = connectAnew(id).finally(() => {
      if (connecting.get(id) === attempt) connecting.delete(id)
    })
    connecting.set(id, attempt)
    return attempt
  }

  async function connectAnew(id: string): Promise<ManagedEnvironment> {
    const stored = find(id)
    const wasConnected = liveOf(id).tunnel !== undefined
    await check(id)
    const { tunnel, opening, attempt: before } = liveOf(id)
    // Another window may have disconnected the remote machine meanwhile, so don't connect it again.
    if (wasConnected && !before) return describe(find(id))
    if (tunnel?.isOpen) return describe(stored)
    if (!existsSync(knownHosts(id))) {
      throw new HostError(
        409,
        'environment_untrusted',
        'Check and accept the host key of this machine first.',
      )
    }
    if (opening) {
      note(id, { state: 'connecting', lastError: undefined })
      await opening
      return describe(find(id))
    }
    before?.abort()
    const attempt = new AbortController()
    const { signal } = attempt
    note(id, { state: 'connecting', attempt, lastError: undefined })
    const isOpen = await open(id, signal)
    if (!isOpen && stored.desired === 'enabled' && !FINAL_STATES.has(liveOf(id).state)) {
      void keepTrying(id, signal, delayAfter(id, 0))
    }
    return describe(find(id))
  }

  /**
   * Closes the connection if the remote host has restarted on another port. It is then opened again, as after
   * any loss.
   */
  const check = async (id: string) => liveOf(id).tunnel?.check()

  function disconnect(id: string): ManagedEnvironment {
    const { attempt, tunnel } = liveOf(id)
    connecting.delete(id)
    attempt?.abort()
    tunnel?.close()
    note(id, {
      state: 'disconnected',
      attempt: undefined,
      opening: undefined,
      // Forget the old tunnel at once. It takes a moment to close, and must not be mistaken for the tunnel of
      // the next connection.
      tunnel: undefined,
      lastError: undefined,
    })
    return describe(find(id))
  }

  return {
    list: () => readAll().map(describe),
    get: (id: string) => describe(find(id)),
    has: (id: string) => readAll().some(({ environmentId }) => environmentId === id),
    create({ label, target, port, credentialRef }: EnvironmentCreate): ManagedEnvironment {
      const environmentId = randomUUID()
      const created: Stored = {
        environmentId,
        revision: 1,
        label,
        target,
        desired: 'enabled',
        ...(port && { port }),
        ...(credentialRef && { credentialRef }),
      }
      writeAll([...readAll(), created])
      return describe(created)
    },
    async update(id: string, { expectedRevision, patch }: EnvironmentUpdate): Promise<ManagedEnvironment> {
      const before = requireRevision(id, expectedRevision)
      const { port, credentialRef, ...texts } = patch
      const changed = change(id, {
        ...texts,
        ...(port !== undefined && { port: port ?? undefined }),
        ...(credentialRef && { credentialRef }),
      })
      // The environment now leads to another remote machine, so forget the key that was trusted for the
      // former one.
      if (changed.target !== before.target || changed.port !== before.port) {
        disconnect(id)
        await rm(dirname(knownHosts(id)), { recursive: true, force: true })
        change(id, { childDesktopId: undefined })
      }
      if (patch.desired === 'disabled') return disconnect(id)
      if (patch.desired === 'enabled' && existsSync(knownHosts(id))) return connect(id)
      return describe(find(id))
    },
    async remove(id: string, expectedRevision: unknown): Promise<void> {
      requireRevision(id, expectedRevision)
      disconnect(id)
      writeAll(readAll().filter(({ environmentId }) => environmentId !== id))
      live.delete(id)
      await rm(dirname(knownHosts(id)), { recursive: true, force: true })
    },
    connect,
    check,
    disconnect,
    async upgrade(id: string, expectedRevision: unknown): Promise<ManagedEnvironment> {
      // Install the new host first: if that fails, the connection to the old one stays open.
      const target = sshTarget(requireRevision(id, expectedRevision))
      await prepareRemoteHost(target)
      // The installation took minutes. If the user has disabled or changed the environment in the meantime,
      // this throws, so that the remote host and its agents go on.
      requireRevision(id, expectedRevision)
      await stopRemoteHost(target)
      disconnect(id)
      return connect(id)
    },
    async probe(id: string): Promise<{ fingerprint: string }> {
      const { fingerprint } = await probeHostKey(sshTarget(find(id)))
      note(id, { isObserved: true })
      return { fingerprint }
    },
    async trust(
      id: string,
      { expectedRevision, fingerprint }: { expectedRevision: unknown; fingerprint: string },
    ) {
      await trustHostKey(sshTarget(requireRevision(id, expectedRevision)), fingerprint)
      const { state } = liveOf(id)
      if (state !== 'hostkey-mismatch' && state !== 'identity-changed') return describe(change(id, {}))
      note(id, { state: 'disconnected', lastError: undefined })
      // If the machine was set up anew, it also has a new host. So forget the id of the old one.
      return describe(change(id, { childDesktopId: undefined }))
    },
    /** Pairs a client with the remote host, on which the client gets no more rights than `scopes`. */
    async pair(id: string, endpoint: string, scopes: readonly Scope[]): Promise<EnvironmentPairing> {
      await connect(id)
      const { tunnel, lastError } = liveOf(id)
      if (!tunnel?.isOpen) {
        throw new HostError(
          502,
          'environment_unreachable',
          lastError?.message ?? 'The machine is not connected.',
        )
      }
      const { credential } = await startRemoteHost(sshTarget(find(id)), { scopes })
      return { endpoint, childDesktopId: find(id).childDesktopId ?? '', pairingCredential: credential }
    },
    /**
     * Returns the local port that leads to the host of a remote machine, or undefined while that can't be
     * reached.
     */
    portOf(id: string): number | undefined {
      const { tunnel } = liveOf(id)
      return tunnel?.isOpen ? tunnel.localPort : undefined
    },
    /** Connects to all enabled machines whose host key is trusted. Call when the host starts. */
    resume(): void {
      for (const { environmentId: id, desired } of readAll()) {
        if (desired !== 'enabled' || !existsSync(knownHosts(id))) continue
        const attempt = new AbortController()
        note(id, { state: 'connecting', attempt })
        void keepTrying(id, attempt.signal, 0)
      }
    },
    close(): void {
      for (const { attempt, tunnel } of live.values()) {
        attempt?.abort()
        tunnel?.close()
      }
    },
  }
}

export type ManagedEnvironments = ReturnType<typeof createManagedEnvironments>

async function readIdentity({ localPort }: Tunnel, signal: AbortSignal): Promise<string> {
  const answer = await fetch(`http://127.0.0.1:${localPort}${DISCOVERY_PATH}`, { signal })
  return z.looseObject({ desktopId: z.string().min(1) }).parse(await answer.json()).desktopId
}

/** Waits, but returns early when `signal` aborts. */
const pause = (ms: number, signal: AbortSignal) =>
  wait(ms, undefined, { signal, ref: false }).catch(() => undefined)
