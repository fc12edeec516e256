import { useEffect, useEffectEvent, useState } from 'react'
import type { ScheduleRun } from '../../../contracts/records/automation/schedule.ts'
import type { Thread } from '../../../contracts/records/threads/thread.ts'
import { translateErrorMessage } from '../../../frame/text/describeError.ts'
import { remoteThreadId } from '../../../runtime/values/remoteIds.ts'
import { useThread } from '../../../state/selectors/records.ts'
import { LIVE_POLL_MS } from '../liveness.ts'
import { callScheduleProcedure, type ScheduleHostKey } from '../scheduleHost.ts'

/** The runs of a schedule, read again for as long as `goesOn` says. A failed read keeps those that were there. */
export function useScheduleRuns(
  hostKey: ScheduleHostKey,
  scheduleId: string,
  goesOn: (runs: ScheduleRun[] | undefined) => boolean,
): { runs?: ScheduleRun[]; error?: string } {
  const [state, setState] = useState<{ runs?: ScheduleRun[]; error?: string }>({})
  const asksAgain = useEffectEvent(goesOn)
  useEffect(() => {
    let isWanted = true
    let timer: ReturnType<typeof setTimeout> | undefined
    let runs: ScheduleRun[] | undefined
    async function load(): Promise<void> {
      let error: string | undefined
      try {
        runs = await callScheduleProcedure(hostKey, 'getScheduleRuns', { id: scheduleId })
      } catch (failure) {
        error = translateErrorMessage(failure)
      }
      if (!isWanted) return
      setState({ runs, error })
      if (asksAgain(runs)) timer = setTimeout(() => void load(), LIVE_POLL_MS)
    }
    void load()
    return () => {
      isWanted = false
      clearTimeout(timer)
    }
  }, [hostKey, scheduleId])
  return state
}

/** Nothing for a run that had no thread, or whose thread is gone. */
export function useRunThread(hostKey: ScheduleHostKey, { threadId }: ScheduleRun): Thread | undefined {
  return useThread(threadId && resolveRunThreadId(hostKey, threadId))
}

const resolveRunThreadId = (hostKey: ScheduleHostKey, threadId: string) =>
  hostKey ? remoteThreadId(hostKey, threadId) : threadId
