import type { HostEventOf } from '../../contracts/records/hosts/hostEvent.ts'
import { isTurnActiveStatus } from '../../contracts/records/threads/thread.ts'
import type { RuntimeEventPipelineOptions } from './pipelineOptions.ts'

/**
 * Agent activity sets an idle thread back to working. A report that the thread has stopped is applied at
 * once, but earlier events may still be queued, and would then leave the thread working forever. So the
 * report is applied again after them.
 */
export function createStateCatchUp(
  store: RuntimeEventPipelineOptions['store'],
  hasWaitingEvents: (threadId: string) => boolean,
) {
  const reports = new Map<string, HostEventOf<'thread-state'>>()
  return {
    note(report: HostEventOf<'thread-state'>) {
      const { threadId } = report
      // Keep the completed turn from an earlier status report, because the newest report may not contain it.
      const completedTurn = report.completedTurn ?? reports.get(threadId)?.completedTurn
      if (hasWaitingEvents(threadId))
        reports.set(threadId, { ...report, ...(completedTurn && { completedTurn }) })
      else reports.delete(threadId)
    },
    /**
     * Applies the thread's last reported status again once its queued events were applied, because they may
     * have overwritten it. Call after events of the thread were applied.
     */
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
    /**
     * Forgets the thread's last reported status. Call after events of the thread were dropped because its
     * history contains them: they can't overwrite the status any more, so it doesn't have to be applied
     * again.
     */
    forgetSettled(threadId: string) {
      if (!hasWaitingEvents(threadId)) reports.delete(threadId)
    },
    clear: () => reports.clear(),
  }
}
