import type {
  Schedule,
  ScheduleRun,
  ScheduleTask,
  ScheduleRunQuery,
} from '../../renderer/contracts/records/automation/schedule.ts'
import type { Store } from '../store/openStore.ts'

export type StoredSchedule = ScheduleTask &
  Pick<Schedule, 'id' | 'nextRunAt' | 'lastStatus' | 'lastError'> & {
    /** The number of runs that count towards the schedule's maximum, without skipped ones and retries. */
    iterations: number
    /** When `nextRunAt` was computed. */
    plannedAt?: number
  }

export type StoredRun = ScheduleRun & {
  attempt: number
  iteration: number
  /** What is left to do for the run. Not sent to clients. */
  phase?:
    /**
     * The agent hasn't got the prompt yet. `replaces` is the id of the previous attempt, if its agent did
     * nothing. Its message is then removed from the thread, so that the prompt doesn't appear twice.
     */
    | { kind: 'starting'; replaces?: string }
    /**
     * The prompt was sent, or was about to be. The agent may have acted on it, so the run is never started
     * again.
     */
    | { kind: 'prompted' }
    | { kind: 'retry'; at: number; stopReason?: string }
}

export type ScheduleStore = ReturnType<typeof createScheduleStore>

const HISTORY_LENGTH = 200
/** Enough for a schedule that runs every minute for a week. Without a limit, it would fill the disk. */
const MAX_KEPT_RUNS = 10_000
const NEWEST_FIRST = 'ORDER BY started_at DESC, id DESC LIMIT ?'
const FILTERS = { unread: 'NOT is_archived AND is_unread', all: 'NOT is_archived', archived: 'is_archived' }

/** `onChange` is called after each committed write. One step of a run may write several times. */
export function createScheduleStore(store: Store, onChange: () => void = () => undefined) {
  const changed = () => store.afterCommit(onChange)
  function read<T>(sql: string, ...values: (string | number)[]): T[] {
    const rows = store.prepare(`SELECT record FROM ${sql}`).all<{ record: string }>(...values)
    return rows.map(({ record }) => JSON.parse(record) as T)
  }
  const schedules = () => read<StoredSchedule>('schedules ORDER BY number')

  return {
    schedules,
    schedule: (id: string) => read<StoredSchedule>('schedules WHERE id = ?', id).at(0),
    saveSchedule(schedule: StoredSchedule): void {
      store
        .prepare(
          'INSERT INTO schedules (id, record) VALUES (?, ?) ON CONFLICT (id) DO UPDATE SET record = excluded.record',
        )
        .run(schedule.id, JSON.stringify(schedule))
      changed()
    },
    /** Removes a schedule, but keeps its results in the inbox. */
    removeSchedule(id: string): void {
      store.prepare('DELETE FROM schedules WHERE id = ?').run(id)
      changed()
    },

    run: (id: string) => read<StoredRun>('schedule_runs WHERE id = ?', id).at(0),
    runsOf: (scheduleId: string, limit = HISTORY_LENGTH) =>
      read<StoredRun>(`schedule_runs WHERE schedule_id = ? ${NEWEST_FIRST}`, scheduleId, limit),
    /**
     * Marks the given run's result as read, and those of other successful runs in the same thread. If one of
     * these others has reached the goal of its schedule, its result stays unread, because only this result
     * tells the user that the schedule no longer runs.
     */
    markRead(threadId: string, runId = ''): void {
      const { changes } = store
        .prepare(
          `UPDATE schedule_runs SET record = json_set(record, '$.result.unread', json('false'))
            WHERE is_unread AND record ->> 'threadId' = ? AND (id = ? OR
              record ->> '$.result.severity' = 'info' AND record ->> '$.result.stopReason' IS NOT 'completion-condition')`,
        )
        .run(threadId, runId)
      if (Number(changes) > 0) changed()
    },
    /** Returns the runs that aren't finished, at most one for each schedule. */
    openRuns: () => read<StoredRun>('schedule_runs WHERE phase IS NOT NULL'),
    saveRun(run: StoredRun): void {
      // Convert to lower case here, because SQLite only does that for English letters.
      const searchText = [run.error, run.result?.summary].join('\n').toLowerCase()
      store
        .prepare('INSERT OR REPLACE INTO schedule_runs (id, record, search_text) VALUES (?, ?, ?)')
        .run(run.id, JSON.stringify(run), searchText)
      store
        .prepare(
          `DELETE FROM schedule_runs WHERE schedule_id = ? AND phase IS NULL AND started_at <
            (SELECT started_at FROM schedule_runs WHERE schedule_id = ? ${NEWEST_FIRST} OFFSET ?)`,
        )
        .run(run.scheduleId, run.scheduleId, 1, MAX_KEPT_RUNS - 1)
      changed()
    },
    inbox({ filter, search = '', limit = 50, cursor = '~|' }: ScheduleRunQuery): StoredRun[] {
      const text = search.toLowerCase()
      const named = schedules().flatMap(({ id, name }) => (name.toLowerCase().includes(text) ? id : []))
      const [startedAt = '', id = ''] = cursor.split('|')
      return read(
        `schedule_runs WHERE ${FILTERS[filter]} AND (started_at, id) < (?, ?)
          AND (instr(search_text, ?) OR schedule_id IN (SELECT value FROM json_each(?))) ${NEWEST_FIRST}`,
        startedAt,
        id,
        text,
        JSON.stringify(named),
        limit,
      )
    },
    unreadCount: () =>
      store
        .prepare(`SELECT count(*) AS count FROM schedule_runs WHERE ${FILTERS.unread}`)
        .get<{ count: number }>()!.count,
  }
}
