import type { ThreadRuntimeUpdate } from '../../contracts/records/hosts/hostEvent.ts'
import type { Slice } from '../app/slice.ts'
import { applyRuntimeUpdate } from './applyRuntimeUpdate.ts'
import { reconcileRuntimeSnapshots, type ThreadRuntimeSnapshot } from './reconcileRuntimeSnapshots.ts'
import { exitThread, type HostOwnedOptions, markInactiveOnLaunch } from './sessionEnds.ts'

export type ThreadRuntimeActions = {
  updateThreadRuntime: (threadId: string, update: ThreadRuntimeUpdate) => void
  markThreadExited: (threadId: string) => void
  markThreadsInactiveOnLaunch: (options?: HostOwnedOptions) => void
  /**
   * `snapshots` describes the running agents. A thread that is missing there becomes inactive, unless it was
   * added after the host was asked, or gets its status from other reports.
   */
  reconcileRuntimeSnapshots: (
    snapshots: readonly ThreadRuntimeSnapshot[],
    knownThreadIds?: ReadonlySet<string>,
    options?: HostOwnedOptions,
  ) => void
}

export const createThreadRuntimeActions: Slice<ThreadRuntimeActions> = (set, get, env) => {
  const isoNow = () => new Date(env.now()).toISOString()
  return {
    updateThreadRuntime: (threadId, update) => {
      const thread = get().threads.find(({ id }) => id === threadId)
      // Ignore a report from the thread's previous agent.
      if (thread && update.agentKind && update.agentKind !== thread.agentKind) return
      set((state) => applyRuntimeUpdate(state, threadId, update, isoNow()))
    },
    markThreadExited: (threadId) => set((state) => exitThread(state, threadId, isoNow())),
    markThreadsInactiveOnLaunch: (options) => set((state) => markInactiveOnLaunch(state, options)),
    reconcileRuntimeSnapshots: (snapshots, knownThreadIds, options) => {
      set((state) => reconcileRuntimeSnapshots(state, snapshots, knownThreadIds, options, isoNow()))
    },
  }
}
