import type { Experiment } from '../../contracts/records/automation/experiment.ts'
import type {
  ExperimentCommand,
  ExperimentState,
} from '../../contracts/records/automation/experimentCommand.ts'
import { t } from '../../frame/text/t.ts'
import { RemoteRequestError } from '../../runtime/client/errors.ts'
import { getManagedLoopbackHost, type ManagedLoopbackHost } from '../../runtime/managed/loopbackHost.ts'
import {
  isCommandFailedError,
  isOutcomeUncertainError,
} from '../../threads/actions/outcomes/isOutcomeUncertainError.ts'
import { getExperimentById, useExperimentsStore } from '../../state/app/useExperimentsStore.ts'
import {
  ManagedExperimentAuthorityUnavailableError,
  ManagedExperimentConflictError,
  ManagedExperimentNotFoundError,
  ManagedExperimentOutcomeUncertainError,
} from './errors.ts'

const MAX_READS = 3
const MAX_SENDS = 3

/**
 * Reads and changes the host's experiments. Each connection to the host has its own instance. Only that of the
 * current connection updates the window's store.
 */
export class AuthorityLink {
  readonly host: ManagedLoopbackHost
  /** The host's revision number for the experiments that this window currently shows. */
  revision: ExperimentState['revision'] | undefined
  /**
   * New experiments whose creation is pending or has an unknown outcome. A read that doesn't contain them
   * must not remove them from the store.
   */
  readonly pendingCreates = new Set<string>()

  constructor(host: ManagedLoopbackHost) {
    this.host = host
  }

  get isCurrent(): boolean {
    return getManagedLoopbackHost() === this.host
  }

  /**
   * Loads the experiments from the host into the store. If a command finishes during that, loads them again,
   * because the older state would revert the command's change.
   */
  async refresh(): Promise<ExperimentState> {
    for (let attempt = 1; attempt <= MAX_READS; attempt += 1) {
      this.requireCurrent()
      const noted = this.revision
      const state = await this.host.client.experimentState().catch(explainTooLarge)
      this.requireCurrent()
      if (this.revision === noted) return this.apply(state)
    }
    throw new ManagedExperimentConflictError()
  }

  /**
   * Sends a command and updates the store. Returns the changed experiment, or undefined if it was removed.
   */
  async commit(command: ExperimentCommand): Promise<Experiment | undefined> {
    const { experimentId } = command
    const noted = this.revision
    const { revision } = await this.send(command)
    // The host has answered, so the experiment's creation is no longer pending.
    this.pendingCreates.delete(experimentId)
    if (this.revision !== noted && this.revision !== revision) return this.settleByRead(command)
    this.revision = revision
    const { upsertExperiment, removeExperiment } = useExperimentsStore.getState()
    if (command.kind === 'remove') removeExperiment(experimentId)
    else upsertExperiment(command.record)
    return getExperimentById(experimentId)
  }

  private apply(state: ExperimentState): ExperimentState {
    const experiments = { ...state.experiments }
    for (const id of this.pendingCreates) {
      const local = getExperimentById(id)
      if (experiments[id]) this.pendingCreates.delete(id)
      else if (local) experiments[id] = local
    }
    this.revision = state.revision
    useExperimentsStore.getState().replaceExperiments(experiments)
    return state
  }

  /**
   * Sends a command. If the answer is lost, sends it again with the same id, so that the host returns the
   * stored result.
   */
  private async send(command: ExperimentCommand) {
    this.requireCurrent()
    const commandId = crypto.randomUUID()
    let mayHaveArrived = false
    for (let attempt = 1; ; attempt += 1) {
      try {
        const result = await this.host.client.sendExperimentCommand(command, { commandId })
        if (this.isCurrent) return result
        break
      } catch (error) {
        if (!this.isCurrent) throw new ManagedExperimentOutcomeUncertainError(error)
        mayHaveArrived ||= isOutcomeUncertainError(error)
        if (!mayHaveArrived) throw error
        if (attempt < MAX_SENDS) continue
        throw isCommandFailedError(error) ? error : new ManagedExperimentOutcomeUncertainError(error)
      }
    }
    throw new ManagedExperimentOutcomeUncertainError()
  }

  /**
   * Reads the experiment's current state from the host, because the result of this command is outdated:
   * another command has finished since it was sent.
   */
  private async settleByRead({ kind, experimentId }: ExperimentCommand): Promise<Experiment | undefined> {
    const { experiments } = await this.refresh().catch((error: unknown) => {
      throw new ManagedExperimentOutcomeUncertainError(error)
    })
    const stored = experiments[experimentId]
    if (kind === 'remove' && stored) throw new ManagedExperimentConflictError()
    if (kind !== 'remove' && !stored) throw new ManagedExperimentNotFoundError()
    return stored
  }

  private requireCurrent(): void {
    if (!this.isCurrent) throw notConnectedError()
  }
}

export const notConnectedError = () =>
  new ManagedExperimentAuthorityUnavailableError(
    t("Experiments need this desktop's host, which can't be reached right now."),
  )

function explainTooLarge(error: unknown): never {
  const isTooLarge =
    error instanceof RemoteRequestError && (error.code === 'experiments_too_large' || error.status === 413)
  if (!isTooLarge) throw error
  throw new ManagedExperimentAuthorityUnavailableError(t('The experiments are too large to load.'))
}
