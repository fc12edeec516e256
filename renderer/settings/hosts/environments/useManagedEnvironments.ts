import { useEffect, useEffectEvent } from 'react'
import { ignoreFailure } from '../../../contracts/helpers/ignoreFailure.ts'
import type { ManagedEnvironment } from '../../../contracts/records/hosts/managedEnvironment.ts'
import type { Scope } from '../../../contracts/wire/scopes.ts'
import { msg, t } from '../../../frame/text/t.ts'
import { useRetryOnceReached } from '../../../frame/util/useRetryOnceReached.ts'
import { parentKeyOf } from '../../../remote/environments/parentAuthority.ts'
import { findEnvironmentServer } from '../../../remote/environments/pairEnvironmentDevice.ts'
import { remoteServerConnectionKey } from '../../../remote/servers/remoteServerConnectionKey.ts'
import { useRemoteServersStore } from '../../../remote/servers/store.ts'
import type { EnvironmentParentRef } from '../../../runtime/managed/authority.ts'
import { requireSshTarget } from './requireSshTarget.ts'
import { type ParentEnvironments, useManagedEnvironmentsStore } from './useManagedEnvironmentsStore.ts'

/** The text in the fields of the form for a machine that a host reaches over SSH. */
export type EnvironmentForm = { label: string; target: string; port: string; credentialRef: string }

export const EMPTY_ENVIRONMENT_FORM: EnvironmentForm = { label: '', target: '', port: '', credentialRef: '' }

const STATE_LABELS: Partial<Record<string, ReturnType<typeof msg>>> = {
  connected: msg('Connected'),
  connecting: msg('Connecting…'),
  'credential-missing': msg('Credential missing'),
  'owner-unverified': msg('Owner not verified'),
  'identity-changed': msg('Identity changed'),
  'hostkey-mismatch': msg("Host key doesn't match"),
  'needs-repair': msg('Needs repair'),
  error: msg('Error'),
}

export const environmentStateLabel = (state: string): string => t(STATE_LABELS[state] ?? msg('Disconnected'))

const NOTHING: ParentEnvironments = { environments: [] }
const CONNECTING_POLL_MS = 2000

/**
 * Returns a host's environments with all actions on them. `canUse` and `canManage` say which of these actions
 * this device may use.
 */
export function useManagedEnvironments(parent: EnvironmentParentRef, parentScopes: readonly Scope[]) {
  const parentKey = parentKeyOf(parent)
  const entry = useManagedEnvironmentsStore(({ byParent }) => byParent[parentKey]) ?? NOTHING
  const canRead = parentScopes.includes('session:read')
  const store = useManagedEnvironmentsStore.getState()
  // Errors are ignored here, because the store also keeps them, and the page shows them from there.
  const read = useEffectEvent(() => ignoreFailure(store.refreshEnvironments(parent)))
  useEffect(() => {
    if (canRead) read()
  }, [canRead, parentKey])
  useRetryOnceReached(canRead && entry.status === 'error', () =>
    ignoreFailure(store.refreshEnvironments(parent)),
  )
  // Poll while the host is connecting to a machine, because it doesn't report when it has connected.
  const isConnecting =
    entry.status === 'ready' && entry.environments.some(({ state }) => state === 'connecting')
  useEffect(() => {
    if (!canRead || !isConnecting) return undefined
    const timer = setTimeout(() => read(), CONNECTING_POLL_MS)
    return () => clearTimeout(timer)
  }, [canRead, isConnecting])

  return {
    ...entry,
    canRead,
    canUse: parentScopes.includes('session:operate'),
    canManage: parentScopes.includes('projects:manage'),
    refresh: () => store.refreshEnvironments(parent),
    create: (form: EnvironmentForm) => store.createEnvironment(parent, settingsOf(form)),
    update: (id: string, form: EnvironmentForm) => store.updateEnvironment(parent, id, settingsOf(form)),
    setDesired: (id: string, desired: ManagedEnvironment['desired']) =>
      store.updateEnvironment(parent, id, { desired }),
    remove: (id: string) => store.deleteEnvironment(parent, id),
    connect: (id: string) => store.connectEnvironment(parent, id),
    disconnect: (id: string) => store.disconnectEnvironment(parent, id),
    upgrade: (id: string) => store.upgradeEnvironment(parent, id),
    probeTrust: (id: string) => store.probeEnvironmentTrust(parent, id),
    acceptTrust: (id: string, fingerprint: string) => store.acceptEnvironmentTrust(parent, id, fingerprint),
    adoptLegacy: (id: string, legacyId: string) => store.adoptLegacyEnvironment(parent, id, legacyId),
    pairDevice: (id: string) => store.pairEnvironmentDevice(parent, id),
    /**
     * Whether this device is paired with the machine. Also false if the user must pair again, such as after
     * the machine was reinstalled.
     */
    isPaired(id: string): boolean {
      const server = findEnvironmentServer(parent, id)
      const { runtime } = useRemoteServersStore.getState()
      return server !== undefined && runtime[remoteServerConnectionKey(server)]?.status !== 'error'
    },
  }
}

export type EnvironmentController = ReturnType<typeof useManagedEnvironments>

/**
 * Converts the form to settings. An empty port field removes the stored port, but an empty credential field
 * keeps the stored credential.
 */
function settingsOf({ label, target, port: typedPort, credentialRef }: EnvironmentForm) {
  const port = typedPort.trim() === '' ? null : Number(typedPort.trim())
  if (port !== null && (port < 1 || port > 65_535)) {
    throw new Error(t('The port must be between 1 and 65535.'))
  }
  return {
    label: label.trim(),
    target: requireSshTarget(target),
    port,
    ...(credentialRef.trim() && { credentialRef: credentialRef.trim() }),
  }
}
