import type { HostEventOf } from '../../contracts/records/hosts/hostEvent.ts'
import { isTurnActiveStatus } from '../../contracts/records/threads/thread.ts'
import type { RuntimeEventPipelineOptions } from './pipelineOptions.ts'

/**
 * Agent activity turns an idle thread back to working. A report that the thread has come to rest must not wait for its
 * history, but the events before it may have to: they would then keep the thread working for good. So the report is
 * repeated after them.
 */
export function createStateCatchUp(
  store: RuntimeEventPipelineOptions['store'],
  hasWaitingEvents: (threadId: string) => boolean,
) {
  const reports = new Map<string, HostEventOf<'thread-state'>>()
  return {
    note(report: HostEventOf<'thread-state'>) {
      const { threadId } = report
      // The last report of several may not be the one that told of the turn.
      const completedTurn = report.completedTurn ?? reports.get(threadId)?.completedTurn
      if (hasWaitingEvents(threadId))
        reports.set(threadId, { ...report, ...(completedTurn && { completedTurn }) })
      else reports.delete(threadId)
    },
    /** After events of the thread were applied. */
    repeat(threadId: string) {
      const report = reports.get(threadId)
      if (!report || hasWaitingEvents(threadId)) return
      reports.delete(threadId)
      const { threads, updateThreadRuntime } = store.getState()
      const thread = threads.find(({ id }) => id === threadId)
      if (!thread || isTurnActiveStatus(report.status) || !isTurnActiveStatus(thread.status)) return
      const { status, attention, canResumeWithConfig, completedTurn } = report
      updateThreadRuntime(threadId, {
        status,
        attention,
        canResumeWithConfig,
        ...(completedTurn && { completedTurn }),
      })
    },
    /** After events of the thread were dropped: its history has them. */
    forgetSettled(threadId: string) {
      if (!hasWaitingEvents(threadId)) reports.delete(threadId)
    },
    clear: () => reports.clear(),
  }
}
