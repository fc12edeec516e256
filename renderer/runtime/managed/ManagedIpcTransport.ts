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

/** The functions of the desktop shell that `ManagedIpcTransport` uses. */
export interface DesktopShell {
  invokeProcedure(invocation: ProcedureInvocation): Promise<unknown>
  onBackendSupervisorReset?(listener: () => void): () => void
}

/**
 * Calls the desktop shell's own procedures. Also delivers all events of the window's own back end, which
 * arrive over the socket.
 */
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
      // These calls are sent to the back end over HTTP. They only get here while the window has no connection
      // to it, so report it as unreachable.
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

  /**
   * Delivers an event, unless its number shows that it was already delivered. Each `space` has its own
   * numbering.
   */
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

  /**
   * Makes views reload the watched threads, or only the given ones, since some of their events may have been
   * missed.
   */
  rebuildSubscribedState(threadIds?: ReadonlySet<string>): void {
    const { terminalThreadIds, runtimeThreadIds } = snapshotRendererEventInterests()
    const isMeant = (id: string) => isManagedHostEventInterest(id) && (!threadIds || threadIds.has(id))
    for (const threadId of terminalThreadIds.filter(isMeant)) {
      this.#dispatch({ type: 'thread-scrollback-resync', threadId }, undefined, 'loopback')
    }
    for (const threadId of runtimeThreadIds.filter(isMeant)) {
      // If events of all threads were missed, some may be of a kind that isn't in the host's list of changes,
      // such as queued messages. Forget the last read, so that views load the whole history again.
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
        // A failing listener must not keep the event from the others.
        captureRendererException(error, { featureArea: 'host-events' })
      }
    }
  }
}
