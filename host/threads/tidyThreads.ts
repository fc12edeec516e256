import type { Thread } from '../../renderer/contracts/records/threads/thread.ts'
import type { HostContext } from '../hostContext.ts'
import { putOldRunsAway } from '../schedules/putOldRunsAway.ts'
import { createScheduleStore } from '../schedules/scheduleStore.ts'
import type { Store } from '../store/openStore.ts'
import type { AttachmentRelease } from './releaseAttachments.ts'
import type { ThreadParts } from './threadParts.ts'

const MINUTE_MS = 60_000
const DAY_MS = 24 * 60 * MINUTE_MS

/**
 * Regularly ends idle agents, archives threads that the user marked as done long ago, and deletes unused
 * files. Returns a function that stops this.
 */
export function tidyThreads(parts: ThreadParts, attachments: AttachmentRelease): () => void {
  const { host, threads } = parts
  archiveOldDoneThreads(host)
  let clearedAt = 0
  const timer = setInterval(() => {
    // This searches all conversations for unused files, so it runs only once a day, and not right at the
    // start.
    if (Date.now() - clearedAt >= DAY_MS) {
      clearedAt = Date.now()
      attachments.ofNobody()
      const days = host.settings.read().autoArchiveDoneAfterDays
      if (days > 0) putOldRunsAway(parts, Date.now() - days * DAY_MS)
    }
    const minutes = host.settings.read().staleThreadUnloadMinutes
    if (minutes > 0) threads.closeIdle(Date.now() - minutes * MINUTE_MS)
    archiveOldDoneThreads(host)
  }, MINUTE_MS).unref()
  return () => clearInterval(timer)
}

/**
 * Returns a function that tells whether an enabled schedule runs in a thread. Such a thread must not be
 * archived, because the schedule would fail.
 */
function isAwaited(store: Store): (thread: Thread) => boolean {
  const targets = createScheduleStore(store)
    .schedules()
    .flatMap(({ enabled, automation: { mode } }) =>
      enabled && mode.kind === 'heartbeat' ? mode.targetThreadId : [],
    )
  return ({ id }) => targets.includes(id)
}

function archiveOldDoneThreads({ catalog, settings, store, events }: HostContext): void {
  const days = settings.read().autoArchiveDoneAfterDays
  if (days <= 0) return
  const limit = Date.now() - days * DAY_MS
  const old = catalog
    .threads()
    .filter(({ done, archived, starred }) => done && !archived && !starred)
    .filter(({ doneAt, updatedAt }) => Date.parse(doneAt ?? updatedAt) <= limit)
  if (old.length === 0) return
  const isTarget = isAwaited(store)
  const due = old.filter((thread) => !isTarget(thread))
  if (due.length === 0) return
  const archivedAt = new Date().toISOString()
  store.transaction(() => {
    for (const thread of due) catalog.saveThread({ ...thread, archived: true, archivedAt })
  })
  events.publish({ type: 'remote-threads-changed' })
}
