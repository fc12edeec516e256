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
import { prepareFarHost, startFarHost, stopFarHost } from './farHost.ts'
import { probeHostKey, trustHostKey } from './hostKeys.ts'
import type { SshTarget } from './ssh.ts'
import { MOST_REFUSALS } from './sshMachines.ts'
import { openTunnel, type Tunnel } from './tunnel.ts'

type Stored = Pick<ManagedEnvironment, 'environmentId' | 'label' | 'target' | 'desired'> & {
  revision: number
  port?: number
  /** The path of a key file on this machine. */
  credentialRef?: string
  /** The far host's id. Another one later is another machine. */
  childDesktopId?: string
}

type Live = {
  state: string
  lastError?: { message: string }
  isObserved?: boolean
  tunnel?: Tunnel
  /** Of the host there, when it is another build than ours. */
  otherVersion?: string | undefined
  /** Ended by a disconnect: then nothing comes back by itself. */
  attempt?: AbortController
  /** Installing there takes minutes, so whoever wants the same meanwhile waits for it. */
  opening?: Promise<boolean>
}

const STORED_AS = 'environments'
const FIRST_RETRY_MS = 1000
const LONGEST_RETRY_MS = 60_000
/**
 * Each try at a host that doesn't start costs that machine an installation. A key may be locked only for a moment, but
 * who is refused too often is shut out by some machines.
 */
const SELDOM_RETRY_MS = 5 * 60_000
/** It may take days until somebody mends that machine, and who has done so connects again by hand. */
const LONGEST_REPAIR_MS = 6 * 60 * 60_000

const STATES: Partial<Record<string, string>> = {
  ssh_host_key_refused: 'hostkey-mismatch',
  ssh_login_refused: 'credential-missing',
  environment_identity_changed: 'identity-changed',
  ssh_forwarding_refused: 'needs-repair',
  far_host_failed: 'needs-repair',
}
/** Nothing but the user can change these. */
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
      'Somebody else changed this environment. Read it again first.',
    )
  }

  function change(id: string, patch: Partial<Stored>): Stored {
    const { revision } = find(id)
    const changed = { ...find(id), ...patch, revision: revision + 1 }
    writeAll(readAll().map((each) => (each.environmentId === id ? changed : each)))
    return changed
  }

  /** Each has its own, so that deleting one leaves nothing trusted. */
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

  /** Answers whether it stands. If not, the environment says why. */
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
    const { port, otherVersion } = await startFarHost(sshTarget(stored), { signal })
    const tunnel = await openTunnel(sshTarget(stored), port, before?.localPort)
    try {
      const childDesktopId = await readIdentity(tunnel, signal)
      signal.throwIfAborted()
      if (stored.childDesktopId && stored.childDesktopId !== childDesktopId) {
        throw new HostError(409, 'environment_identity_changed', 'Another host answers on that machine now.')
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
   * Answers the environment as it is then: why it isn't connected is a part of that. The first time takes minutes, so
   * whoever asks meanwhile waits for the same attempt instead of breaking it off.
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
    // Another window may have disconnected it meanwhile.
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

  /** The host there may have been started anew. It is then found again like a lost one. */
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
      // It takes a moment to close, and must not pass for the next one.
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
      // The key was that of another machine.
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
      // What can't be upgraded stays connected.
      const target = sshTarget(requireRevision(id, expectedRevision))
      await prepareFarHost(target)
      // That took minutes. Whoever disabled or changed it meanwhile wants its agents to go on.
      requireRevision(id, expectedRevision)
      await stopFarHost(target)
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
      // A machine that was set up anew has a new host, too.
      return describe(change(id, { childDesktopId: undefined }))
    },
    /** The client gets no more rights there than `scopes`. */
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
      const { credential } = await startFarHost(sshTarget(find(id)), { scopes })
      return { endpoint, childDesktopId: find(id).childDesktopId ?? '', pairingCredential: credential }
    },
    /** Where the environment's host answers on this machine; nothing while it is out of reach. */
    portOf(id: string): number | undefined {
      const { tunnel } = liveOf(id)
      return tunnel?.isOpen ? tunnel.localPort : undefined
    },
    /** Brings back what was connected when the host ended. */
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

/** Shorter when there is nothing to wait for any more. */
const pause = (ms: number, signal: AbortSignal) =>
  wait(ms, undefined, { signal, ref: false }).catch(() => undefined)
