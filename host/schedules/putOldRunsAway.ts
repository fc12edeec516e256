import type { ThreadParts } from '../threads/threadParts.ts'
import { putRunThreadAway } from './putRunThreadAway.ts'
import { runIdOf } from './runMessage.ts'
import { createScheduleStore } from './scheduleStore.ts'

/**
 * Marks the threads of scheduled runs as done if nothing has happened there since the given time. An hourly
 * schedule leaves a thread each hour, and few users archive the results. If a run went wrong, its thread
 * stays until the user has read the result.
 */
export function putOldRunsAway(parts: ThreadParts, since: number): void {
  const { catalog, store } = parts.host
  const records = createScheduleStore(store)
  for (const { id, done, archived, updatedAt } of catalog.threads()) {
    if (done || archived || Date.parse(updatedAt) > since) continue
    const first = parts.histories.items.firstRequest(id)
    const runId = first && runIdOf(first.id)
    const run = runId === undefined ? undefined : records.run(runId)
    if (!run?.result || run.phase || (run.result.unread && run.result.severity !== 'info')) continue
    store.transaction(() => putRunThreadAway(parts, run, new Date().toISOString()))
  }
}
