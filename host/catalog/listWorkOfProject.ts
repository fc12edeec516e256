import type { ProcedureResult } from '../../renderer/contracts/procedures/catalogue.ts'
import type { Schedule } from '../../renderer/contracts/records/automation/schedule.ts'
import { isThreadAtWork } from '../../renderer/contracts/records/threads/thread.ts'
import { createThreadStateStore } from '../history/threadStateStore.ts'
import type { HostContext } from '../hostContext.ts'
import { createScheduleStore } from '../schedules/scheduleStore.ts'

/** Returns the running and planned work that the user should know about before removing a project. */
export function listWorkOfProject(
  { catalog, store }: HostContext,
  projectId: string,
): ProcedureResult<'listWorkOfProject'> {
  const states = createThreadStateStore(store)
  const threads = catalog.threadsOf(projectId)
  const isWaiting = (threadId: string) => {
    const { followUps, pendingSteer, unheard = [] } = states.read(threadId)
    return Boolean(followUps?.items.length || pendingSteer || unheard.length)
  }
  const ids = new Set(threads.map(({ id }) => id))
  const needsProject = ({ projectId: place, automation }: Schedule) =>
    place === projectId || (automation?.mode.kind === 'heartbeat' && ids.has(automation.mode.targetThreadId))
  return {
    working: threads.filter(isThreadAtWork).map(({ title }) => title),
    waiting: threads.filter(({ id }) => isWaiting(id)).map(({ title }) => title),
    schedules: createScheduleStore(store)
      .schedules()
      .filter((schedule) => schedule.enabled && needsProject(schedule))
      .map(({ name }) => name),
  }
}
