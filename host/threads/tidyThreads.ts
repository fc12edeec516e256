import type { HostContext } from '../hostContext.ts'
import type { ThreadParts } from './threadParts.ts'

const MINUTE_MS = 60_000
const DAY_MS = 24 * 60 * MINUTE_MS
/** Long enough to read an answer and write the next message; an agent holds hundreds of megabytes meanwhile. */
const IDLE_LIMIT_MS = 15 * MINUTE_MS

/** Ends idle agents and archives threads that are long done, from now until the answered function is called. */
export function tidyThreads({ host, threads }: ThreadParts): () => void {
  archiveOldDoneThreads(host)
  const timers = [
    setInterval(() => threads.closeIdle(Date.now() - IDLE_LIMIT_MS), MINUTE_MS).unref(),
    setInterval(() => archiveOldDoneThreads(host), 60 * MINUTE_MS).unref(),
  ]
  return () => timers.forEach((timer) => clearInterval(timer))
}

function archiveOldDoneThreads({ catalog, settings, store, events }: HostContext): void {
  const days = settings.read().autoArchiveDoneAfterDays
  if (days <= 0) return
  const limit = Date.now() - days * DAY_MS
  const due = catalog
    .threads()
    .filter(({ done, archived, starred }) => done && !archived && !starred)
    .filter(({ doneAt, updatedAt }) => Date.parse(doneAt ?? updatedAt) <= limit)
  if (due.length === 0) return
  const archivedAt = new Date().toISOString()
  store.transaction(() => {
    for (const thread of due) catalog.saveThread({ ...thread, archived: true, archivedAt })
  })
  events.publish({ type: 'remote-threads-changed' })
}
