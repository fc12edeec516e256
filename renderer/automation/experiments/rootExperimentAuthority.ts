/*
 * Sends reads and changes through a single link to the managed local host. A replacement or
 * removal carries the revision it is based on. If the host reports a conflict, the latest state is
 * loaded and the change is built again from it. Catalog notices and changes of the host trigger a
 * reload, whose outcome is published as the authority status.
 */
import type { Experiment } from '../../contracts/records/automation/experiment.ts'
import type {
  ExperimentCommand,
  ExperimentState,
} from '../../contracts/records/automation/experimentCommand.ts'
import { translateErrorMessage } from '../../frame/text/describeError.ts'
import { t } from '../../frame/text/t.ts'
import { hostSupportsExperiments } from '../../remote/catalog/capabilities.ts'
import { isManagedRootHost } from '../../remote/catalog/managedHost.ts'
import { RemoteRequestError } from '../../runtime/client/errors.ts'
import {
  getManagedLoopbackHost,
  type ManagedLoopbackHost,
  subscribeCatalogChangeNotices,
  subscribeManagedLoopbackHost,
} from '../../runtime/managed/loopbackHost.ts'
import { getExperimentById } from '../../state/app/useExperimentsStore.ts'
import { AuthorityLink, notConnectedError } from './AuthorityLink.ts'
import { publishExperimentAuthorityStatus, type ExperimentAuthorityStatus } from './authorityStatus.ts'
import {
  isManagedExperimentOutcomeUncertain,
  ManagedExperimentAuthorityUnavailableError,
  ManagedExperimentConflictError,
  ManagedExperimentNotFoundError,
} from './errors.ts'

/*
 * Keeps this window's copy of the experiments that the host stores. All changes to them must go through this
 * module. Desktop windows load it at their start, so it must not import actions or views.
 */

type CommandOf<Kind> = Extract<ExperimentCommand, { kind: Kind }>
export type ExperimentChange = Pick<CommandOf<'replace'>, 'record' | 'rows'>
export type ExperimentThreadRow = NonNullable<ExperimentChange['rows']>[number]

/**
 * Counts the first attempt, too.
 */
const MAX_ATTEMPTS = 3

let isInstalled = false
/**
 * Belongs to one host and is replaced when another host takes over, so get it through `linkTo` and
 * don't keep it.
 */
let heldLink: AuthorityLink | undefined

export function installManagedExperimentAuthorityRuntime(): void {
  // The flag is set only after the check of the host, so a call that came too early doesn't block
  // a later one.
  if (isInstalled || !isManagedRootHost()) return
  isInstalled = true
  // Also runs without a host, in which case the status becomes 'offline'.
  subscribeManagedLoopbackHost(() => void hydrateManagedExperimentState())
  subscribeCatalogChangeNotices((notice) => {
    if (notice !== 'remote-threads-changed' && getManagedLoopbackHost()) void hydrateManagedExperimentState()
  })
  void hydrateManagedExperimentState()
}

/**
 * Loads the host's experiments into the store. Resolves to true if that succeeded. Never rejects, because the
 * status contains the failure.
 */
export async function hydrateManagedExperimentState(): Promise<boolean> {
  const host = getManagedLoopbackHost()
  const outcome = host ? await readThrough(host) : ({ status: 'offline' } as const)
  // The host may have changed during the wait. The old host's outcome must not replace the status
  // of the new one.
  if (getManagedLoopbackHost() !== host) return false
  publishExperimentAuthorityStatus(outcome)
  return outcome.status === 'ready'
}

async function readThrough(host: ManagedLoopbackHost): Promise<ExperimentAuthorityStatus> {
  try {
    if (!(await hostSupportsExperiments())) return { status: 'unsupported' }
    await linkTo(host).refresh()
    return { status: 'ready' }
  } catch (error) {
    return {
      status: 'failed',
      message: translateErrorMessage(error) || t("The experiments couldn't be loaded."),
    }
  }
}

export async function requireManagedExperimentAuthority(): Promise<void> {
  await openLink()
}

export async function refreshAppExperimentSnapshot(): Promise<ExperimentState> {
  return (await openLink()).refresh()
}

export async function commitManagedExperimentCreate(
  record: Experiment,
  threads: CommandOf<'create'>['threads'],
): Promise<void> {
  const link = await openLink()
  // Registered before the request, so that the link knows the id while the answer is still
  // pending.
  link.pendingCreates.add(record.id)
  try {
    await link.commit({ kind: 'create', experimentId: record.id, record, threads })
  } catch (error) {
    // If the outcome is uncertain, the host may have stored the experiment, so its id stays
    // pending. A definite failure clears it.
    if (!isManagedExperimentOutcomeUncertain(error)) link.pendingCreates.delete(record.id)
    throw error
  }
}

/**
 * Changes an experiment and returns the stored record, or null if `change` returned null. After a conflict,
 * `change` is called again with the host's latest record, so it must not depend on earlier calls.
 */
export function commitManagedExperimentChange(
  experimentId: string,
  change: (experiment: Experiment) => ExperimentChange | null,
): Promise<Experiment | null> {
  return untilNoConflict(async (link) => {
    // The window's copy may not have the experiment yet, so the host is asked before it counts as
    // missing.
    const current = getExperimentById(experimentId) ?? (await link.refresh()).experiments[experimentId]
    if (!current) throw new ManagedExperimentNotFoundError()
    const changed = change(current)
    if (!changed) return null
    const { record, rows } = changed
    // The revision is set here, because `untilNoConflict` refreshes the link first if it has none.
    const command = { kind: 'replace', experimentId, revision: link.revision!, record } as const
    return (await link.commit(rows?.length ? { ...command, rows } : command)) ?? null
  })
}

export async function commitManagedExperimentRemoval(
  experimentId: string,
  candidateDisposition: CommandOf<'remove'>['candidateDisposition'],
): Promise<void> {
  // Reads the revision inside the callback, so that a repeated attempt sends the refreshed one.
  // The old one would conflict again.
  await untilNoConflict((link) =>
    link.commit({ kind: 'remove', experimentId, revision: link.revision!, candidateDisposition }),
  )
}

/**
 * Calls `commit` again, with the host's latest experiments, if another window's change conflicts. Throws
 * after the third conflict.
 */
async function untilNoConflict<Result>(commit: (link: AuthorityLink) => Promise<Result>): Promise<Result> {
  const link = await openLink()
  for (let attempt = 1; ; attempt += 1) {
    // The first attempt relies on the revision already known, which saves a request. After a
    // conflict at revision 7, say, the refresh loads the newer one before the second attempt.
    if (attempt > 1 || link.revision === undefined) await link.refresh()
    try {
      return await commit(link)
    } catch (error) {
      // Other errors end the loop at once, because repeating is meant for commands that the host
      // turned down as outdated.
      if (!(error instanceof RemoteRequestError) || error.code !== 'experiment_revision_conflict') throw error
      if (attempt === MAX_ATTEMPTS) throw new ManagedExperimentConflictError(error)
    }
  }
}

async function openLink(): Promise<AuthorityLink> {
  const host = getManagedLoopbackHost()
  if (!host) throw notConnectedError()
  const isSupported = await hostSupportsExperiments()
  // Comes before the check of the support, because it throws if the host changed during the wait.
  // The answer would then be about the previous host.
  const link = linkTo(host)
  if (isSupported) return link
  throw new ManagedExperimentAuthorityUnavailableError(
    t("This host doesn't support experiments. Update it first."),
  )
}

function linkTo(host: ManagedLoopbackHost): AuthorityLink {
  if (getManagedLoopbackHost() !== host) throw notConnectedError()
  // The same host keeps its link, and with it the known revision and the pending creates.
  if (heldLink?.host !== host) heldLink = new AuthorityLink(host)
  return heldLink
}
