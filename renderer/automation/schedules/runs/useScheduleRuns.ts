import type { ScheduleRun } from '../../../contracts/records/automation/schedule.ts'
import type { Thread } from '../../../contracts/records/threads/thread.ts'
import { translateErrorMessage } from '../../../frame/text/describeError.ts'
import { useLoaded } from '../../../frame/util/useLoaded.ts'
import { remoteThreadId } from '../../../runtime/values/remoteIds.ts'
import { useThread } from '../../../state/selectors/records.ts'
import { LIVE_POLL_MS } from '../liveness.ts'
import { callScheduleProcedure, type ScheduleHostKey } from '../scheduleHost.ts'

/**
 * Returns the runs of a schedule. Polls them while `goesOn` returns true. If loading fails, keeps the runs
 * that were loaded before.
 */
export function useScheduleRuns(
  hostKey: ScheduleHostKey,
  scheduleId: string,
  goesOn: (runs: ScheduleRun[] | undefined) => boolean,
): { runs: ScheduleRun[] | undefined; error: string | undefined } {
  const { value: runs, error } = useLoaded(
    [hostKey, scheduleId],
    () => callScheduleProcedure(hostKey, 'getScheduleRuns', { id: scheduleId }),
    { pollMs: (read) => (goesOn(read) ? LIVE_POLL_MS : undefined) },
  )
  return { runs, error: error === undefined ? undefined : translateErrorMessage(error) }
}

/** Returns undefined if the run had no thread, or if the thread was deleted. */
export function useRunThread(hostKey: ScheduleHostKey, { threadId }: ScheduleRun): Thread | undefined {
  return useThread(threadId && resolveRunThreadId(hostKey, threadId))
}

const resolveRunThreadId = (hostKey: ScheduleHostKey, threadId: string) =>
  hostKey ? remoteThreadId(hostKey, threadId) : threadId
