/*
 * Keeps a copy of each parent host's environments in a zustand store and sends changes to the host
 * that manages them. Each action runs through `once`, which merges identical calls that overlap.
 * Changes that the host checks against a revision go through `write`, while creating, connecting
 * and probing go straight through `ask`. A single environment in an answer enters `byParent`
 * through `apply`, and a refresh replaces the whole list. The maps `revisions` and `running` are
 * shared by the whole module and lie outside the store, so updating them notifies no subscriber.
 */
import { create } from 'zustand'
import type {
  EnvironmentCreate,
  EnvironmentTrustProbe,
  EnvironmentUpdate,
  ManagedEnvironment,
} from '../../../contracts/records/hosts/managedEnvironment.ts'
import { errorText } from '../../../frame/text/errorText.ts'
import {
  findEnvironmentServer,
  pairEnvironmentDevice,
} from '../../../remote/environments/pairEnvironmentDevice.ts'
import { parentClient, parentKeyOf } from '../../../remote/environments/parentAuthority.ts'
import { remoteServerConnectionKey } from '../../../remote/servers/remoteServerConnectionKey.ts'
import { removeServer } from '../../../remote/servers/removeServer.ts'
import type { RemoteServer } from '../../../remote/servers/types.ts'
import type { RemoteHostClient } from '../../../runtime/client/remoteHostClient.ts'
import type { EnvironmentParentRef } from '../../../runtime/managed/authority.ts'

/**
 * The environments of one host, which are machines that it reaches over SSH, as far as this window has loaded
 * them.
 */
export type ParentEnvironments = {
  /**
   * Missing until a refresh has begun or an answer has been applied, so an empty list without a
   * status doesn't mean that the host has no environments.
   */
  status?: 'loading' | 'ready' | 'error'
  environments: readonly ManagedEnvironment[]
  error?: string
  /**
   * Set only by a refresh that succeeded. Applying a single environment leaves it as it was, and a
   * failed refresh drops it.
   */
  lastLoadedAt?: number
}

type Parent = EnvironmentParentRef
type Revision = ManagedEnvironment['revision']

interface ManagedEnvironmentsState {
  byParent: Readonly<Record<string, ParentEnvironments>>
  refreshEnvironments: (parent: Parent) => Promise<readonly ManagedEnvironment[]>
  createEnvironment: (parent: Parent, request: EnvironmentCreate) => Promise<ManagedEnvironment>
  updateEnvironment: (
    parent: Parent,
    id: string,
    patch: EnvironmentUpdate['patch'],
  ) => Promise<ManagedEnvironment>
  deleteEnvironment: (parent: Parent, id: string) => Promise<void>
  connectEnvironment: (parent: Parent, id: string) => Promise<ManagedEnvironment>
  disconnectEnvironment: (parent: Parent, id: string) => Promise<ManagedEnvironment>
  upgradeEnvironment: (parent: Parent, id: string) => Promise<ManagedEnvironment>
  probeEnvironmentTrust: (parent: Parent, id: string) => Promise<EnvironmentTrustProbe>
  acceptEnvironmentTrust: (parent: Parent, id: string, fingerprint: string) => Promise<ManagedEnvironment>
  adoptLegacyEnvironment: (
    parent: Parent,
    id: string,
    legacyConnectionId: string,
  ) => Promise<ManagedEnvironment>
  pairEnvironmentDevice: (parent: Parent, id: string) => Promise<RemoteServer>
}

const NOT_LOADED: ParentEnvironments = { environments: [] }

/** The last known revision of each environment. The host refuses a change that is based on an older one. */
const revisions = new Map<string, Revision>()
/**
 * The NUL separator keeps the two parts apart: without it, parent key `a` with id `bc` and parent
 * key `ab` with id `c` would share one entry.
 */
const revisionKey = (parent: Parent, id: string) => `${parentKeyOf(parent)}\0${id}`

/**
 * Operations that haven't settled yet, by name, host and environment.
 */
const running = new Map<string, Promise<unknown>>()

/** Shares a running operation between callers, so that the same one never runs twice at a time. */
function once<Result>(name: string, parent: Parent, id: string, run: () => Promise<Result>): Promise<Result> {
  const key = `${name}\0${revisionKey(parent, id)}`
  const known = running.get(key) as Promise<Result> | undefined
  if (known) return known
  // `finally` frees the key after failures too, so the next call starts a new run. Its callback
  // runs asynchronously and so comes after the `set` below. Callers that share the operation also
  // share its rejection.
  const operation = run().finally(() => running.delete(key))
  running.set(key, operation)
  return operation
}

/**
 * Runs a request on the host that manages the environments. Declared `async`, so that an unreachable host
 * causes a rejection and not an exception.
 */
const ask = async <Result>(parent: Parent, work: (client: RemoteHostClient) => Promise<Result>) =>
  work(parentClient(parent))

export const useManagedEnvironmentsStore = create<ManagedEnvironmentsState>()((set, get) => {
  const entryOf = (parent: Parent) => get().byParent[parentKeyOf(parent)] ?? NOT_LOADED
  // `set` merges at the top level, so the actions survive. Only this host's entry is replaced; the
  // entries of other hosts stay the same objects.
  const setEntry = (parent: Parent, entry: ParentEnvironments) =>
    set(({ byParent }) => ({ byParent: { ...byParent, [parentKeyOf(parent)]: entry } }))

  // Records an environment as the host returned it: stores its revision for the next change, then
  // replaces it in place, or appends it if it isn't listed yet. Returns its argument, so that
  // actions can apply and return in one expression.
  function apply(parent: Parent, environment: ManagedEnvironment): ManagedEnvironment {
    const { environmentId: id, revision } = environment
    revisions.set(revisionKey(parent, id), revision)
    const entry = entryOf(parent)
    const index = entry.environments.findIndex(({ environmentId }) => environmentId === id)
    // Both branches build a new array, because the old one is still part of the published state.
    const environments =
      index < 0 ? [...entry.environments, environment] : entry.environments.with(index, environment)
    setEntry(parent, { ...entry, status: 'ready', environments })
    return environment
  }

  // Prefers the stored revision and asks the host only if there is none, for example when the list
  // hasn't been loaded. The fetched environment is applied too, so the next change needs no extra
  // request.
  async function expectedRevision(parent: Parent, id: string): Promise<Revision> {
    const known = revisions.get(revisionKey(parent, id))
    return known ?? apply(parent, await ask(parent, (client) => client.getEnvironment(id))).revision
  }

  /**
   * Changes an environment of the `parent` host. If the host refuses, reloads the environments, because the
   * change was probably based on an outdated revision.
   */
  async function write<Result>(
    parent: Parent,
    id: string,
    work: (client: RemoteHostClient, revision: Revision) => Promise<Result>,
  ): Promise<Result> {
    // A failure here skips the reload below, since no change has been sent yet.
    const revision = await expectedRevision(parent, id)
    // The reload stores the current revisions, on which another attempt can be based. Nothing is
    // retried here: the caller gets the original error, even if the reload fails as well.
    return ask(parent, (client) => work(client, revision)).catch(async (error: unknown) => {
      await get()
        .refreshEnvironments(parent)
        .catch(() => undefined)
      throw error
    })
  }

  return {
    byParent: {},
    refreshEnvironments: (parent) =>
      once('refresh', parent, '', async () => {
        setEntry(parent, { ...entryOf(parent), status: 'loading' })
        try {
          const environments = await ask(parent, (client) => client.listEnvironments())
          for (const { environmentId, revision } of environments) {
            revisions.set(revisionKey(parent, environmentId), revision)
          }
          setEntry(parent, { status: 'ready', environments, lastLoadedAt: Date.now() })
          return environments
        } catch (error) {
          // Read again here, because another action may have changed the list during the request.
          const { environments } = entryOf(parent)
          setEntry(parent, { status: 'error', environments, error: errorText(error) })
          throw error
        }
      }),
    createEnvironment: (parent, request) =>
      once('create', parent, '', async () =>
        apply(parent, await ask(parent, (client) => client.createEnvironment(request))),
      ),
    updateEnvironment: (parent, id, patch) =>
      once(`update ${JSON.stringify(patch)}`, parent, id, async () =>
        apply(
          parent,
          await write(parent, id, (client, revision) =>
            client.updateEnvironment(id, { expectedRevision: revision, patch }),
          ),
        ),
      ),
    deleteEnvironment: (parent, id) =>
      once('delete', parent, id, async () => {
        // If the host refuses, this throws and the local steps below don't run.
        await write(parent, id, (client, revision) =>
          client.deleteEnvironment(id, { expectedRevision: revision }),
        )
        revisions.delete(revisionKey(parent, id))
        const entry = entryOf(parent)
        const environments = entry.environments.filter(({ environmentId }) => environmentId !== id)
        setEntry(parent, { ...entry, environments })
        // The environment is deleted, and adding the same machine again would create a new one. So remove the
        // old one from the paired hosts, too.
        const server = findEnvironmentServer(parent, id)
        if (server) await removeServer(remoteServerConnectionKey(server))
      }),
    connectEnvironment: (parent, id) =>
      once('connect', parent, id, async () =>
        apply(parent, await ask(parent, (client) => client.connectEnvironment(id))),
      ),
    disconnectEnvironment: (parent, id) =>
      once('disconnect', parent, id, async () =>
        apply(parent, await ask(parent, (client) => client.disconnectEnvironment(id))),
      ),
    upgradeEnvironment: (parent, id) =>
      once('upgrade', parent, id, async () =>
        apply(
          parent,
          await write(parent, id, (client, revision) =>
            client.upgradeEnvironment(id, { expectedRevision: revision }),
          ),
        ),
      ),
    probeEnvironmentTrust: (parent, id) =>
      once('trust-probe', parent, id, () => ask(parent, (client) => client.probeEnvironmentTrust(id))),
    acceptEnvironmentTrust: (parent, id, fingerprint) =>
      once('trust-accept', parent, id, async () =>
        apply(
          parent,
          await write(parent, id, (client, revision) =>
            client.acceptEnvironmentTrust(id, { expectedRevision: revision, fingerprint }),
          ),
        ),
      ),
    adoptLegacyEnvironment: (parent, id, legacyConnectionId) =>
      once('adopt-legacy', parent, id, async () =>
        apply(
          parent,
          await write(parent, id, (client, revision) =>
            client.adoptLegacyEnvironment(id, { expectedRevision: revision, legacyConnectionId }),
          ),
        ),
      ),
    // Applies nothing here, because the result is a paired server and not an environment.
    pairEnvironmentDevice: (parent, id) =>
      once('pair-device', parent, id, () => pairEnvironmentDevice(parent, id)),
  }
})
