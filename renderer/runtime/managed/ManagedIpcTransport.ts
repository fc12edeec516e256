import {
  procedureInvocation,
  type ProcedureInvocation,
  type ProcedureName,
} from '../../contracts/procedures/catalogue.ts'
import type { EventSpace } from '../../contracts/wire/frames.ts'
import { hostUnreachableError } from '../client/errors.ts'
import { forgetRuntimeHistoryScans } from '../history/historyScans.ts'
import type { HostEventListener } from '../hostTransport.ts'
import { isManagedHostEventInterest, snapshotRendererEventInterests } from '../interests.ts'
import { isRoutableProcedure } from '../routing/entries.ts'
import { captureRendererException } from '../../frame/telemetry/crashReporting.ts'

/** What every window of the desktop shell is given. */
export interface DesktopShell {
  invokeProcedure(invocation: ProcedureInvocation): Promise<unknown>
  onBackendSupervisorReset?(listener: () => void): () => void
}

/** Calls the shell's own procedures, and is where all events of the window's own back end come together. */
export class ManagedIpcTransport {
  readonly #shell: DesktopShell
  readonly #listeners = new Set<HostEventListener>()
  #lastBySpace: Record<EventSpace, number> = { ipc: 0, loopback: 0 }
  #isLoopbackActive = false

  constructor(shell: DesktopShell) {
    this.#shell = shell
    shell.onBackendSupervisorReset?.(() => {
      this.#restartSequences()
      this.rebuildSubscribedState()
    })
  }

  async request(procedure: string, args: readonly unknown[]): Promise<unknown> {
    if (isRoutableProcedure(procedure)) {
      // The back end alone serves these. Asked for while it restarts, that is all the user can make use of.
      throw hostUnreachableError(
        new Error(`IPC data plane removed for ${procedure}; loopback HTTP is required`),
      )
    }
    return this.#shell.invokeProcedure(procedureInvocation(procedure as ProcedureName, args))
  }

  subscribeEvents(listener: HostEventListener): () => void {
    this.#listeners.add(listener)
    return () => this.#listeners.delete(listener)
  }

  /** Drops what is not newer than the last event of its space. */
  dispatchSequencedEvent(event: unknown, sequence: number | undefined, space: EventSpace): void {
    if (sequence !== undefined) {
      if (sequence <= this.#lastBySpace[space]) return
      this.#lastBySpace[space] = sequence
    }
    this.#dispatch(event, sequence, space)
  }

  setLoopbackActive(isActive: boolean): void {
    if (isActive === this.#isLoopbackActive) return
    this.#isLoopbackActive = isActive
    if (isActive) this.#restartSequences()
    this.rebuildSubscribedState()
  }

  /** Has watched threads, all or some, read anew: their events can't be trusted to be complete. */
  rebuildSubscribedState(threadIds?: ReadonlySet<string>): void {
    const { terminalThreadIds, runtimeThreadIds } = snapshotRendererEventInterests()
    const isMeant = (id: string) => isManagedHostEventInterest(id) && (!threadIds || threadIds.has(id))
    for (const threadId of terminalThreadIds.filter(isMeant)) {
      this.#dispatch({ type: 'thread-scrollback-resync', threadId }, undefined, 'loopback')
    }
    for (const threadId of runtimeThreadIds.filter(isMeant)) {
      // Any event may be missing, also one that the conversation's changes lack.
      if (!threadIds) forgetRuntimeHistoryScans(threadId)
      this.#dispatch({ type: 'thread-reset', threadId }, undefined, 'loopback')
    }
  }

  #restartSequences(): void {
    this.#lastBySpace = { ipc: 0, loopback: 0 }
  }

  #dispatch(event: unknown, sequence: number | undefined, space: EventSpace): void {
    for (const listener of this.#listeners) {
      try {
        listener(event, sequence, space)
      } catch (error) {
        // The other listeners would miss the event for good.
        captureRendererException(error, { featureArea: 'host-events' })
      }
    }
  }
}
