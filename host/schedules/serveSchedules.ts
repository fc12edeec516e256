/*
 * Connects the scheduler and its stored records to the threads of a host and to the HTTP routes.
 * Commands are validated and checked for trust, and then go to the scheduler; queries read the
 * records, and `toldRun` removes internal state from each run. Whether something was read or
 * archived is kept in step between a result and its thread: a signal from the thread updates the
 * records, and a change to a result updates the thread. `close` has to be called to end the
 * subscription and the scheduler.
 */
import * as z from 'zod'
import { nonEmpty } from '../../renderer/contracts/kit.ts'
import {
  ScheduleRunQuerySchema,
  ScheduleRunStateChangeSchema,
  ScheduleTaskSchema,
  type Schedule,
  type ScheduleRun,
  type ScheduleTask,
  type ScheduleRunStateChange,
} from '../../renderer/contracts/records/automation/schedule.ts'
import { ThreadConfigSchema } from '../../renderer/contracts/records/threads/threadConfig.ts'
import { HostError } from '../http/hostError.ts'
import { isPlanUsedUp } from '../agents/usage/planLimits.ts'
import { parseRequest } from '../http/readJsonBody.ts'
import { get, post, type Route } from '../http/route.ts'
import { applyThreadCommand, requireThreadFolders } from '../threads/threadCommands.ts'
import type { ThreadParts } from '../threads/threadParts.ts'
import { judgeCompletion } from './judgeCompletion.ts'
import { putRunThreadAway } from './putRunThreadAway.ts'
import { runIdOf, runMessageId } from './runMessage.ts'
import { createScheduler, systemClock } from './scheduler.ts'
import { createScheduleStore, type StoredRun } from './scheduleStore.ts'
import { createThreadWork } from './workInThread.ts'

const CommandSchema = z.discriminatedUnion('kind', [
  z.object({ kind: z.literal('create'), task: ScheduleTaskSchema }),
  z.object({ kind: z.literal('update'), id: nonEmpty, task: ScheduleTaskSchema }),
  z.object({ kind: z.literal('delete'), id: nonEmpty }),
  z.object({ kind: z.literal('run'), id: nonEmpty }),
])
const RunCommandSchema = z.discriminatedUnion('kind', [
  z.object({ kind: z.literal('update-state'), payload: ScheduleRunStateChangeSchema }),
  z.object({ kind: z.literal('cancel'), id: nonEmpty }),
])

/** Runs the schedules of a host, and serves the requests of clients about them. */
export function serveSchedules(parts: ThreadParts): { routes: Route[]; close(): Promise<void> } {
  const { host, histories } = parts
  const records = createScheduleStore(host.store, () => host.events.publish({ type: 'schedules-changed' }))
  const scheduler = createScheduler(
    host,
    records,
    {
      work: createThreadWork(parts),
      judge: (request, condition) => judgeCompletion(parts, request, condition),
      isPlanUsedUp: (kind, error) => isPlanUsedUp(host.store, kind, error),
      putAway: (run, archivedAt) => putRunThreadAway(parts, run, archivedAt),
      // An `idle` thread has finished and was seen, while `finished` means that the user hasn't
      // looked yet.
      isSeen: (threadId) => threadId !== undefined && host.catalog.thread(threadId)?.status === 'idle',
    },
    systemClock,
  )

  function inbox(query: URLSearchParams): ScheduleRun[] {
    // Query values are text, so the limit becomes a number before the schema checks it. Without a
    // limit it is 50, but an empty `limit=` gives 0, because `??` only replaces null.
    const asked = { ...Object.fromEntries(query), limit: Number(query.get('limit') ?? 50) }
    return records.inbox(parseRequest(ScheduleRunQuerySchema, asked)).map(toldRun)
  }

  /**
   * Validates a task when the user saves it, so that the user sees the error. A task can always be paused,
   * even if its project was removed.
   */
  function checked(task: ScheduleTask): ScheduleTask {
    parseRequest(ThreadConfigSchema, task.config)
    // The project is only looked up for an enabled task that has one.
    if (!task.enabled || task.projectId === null || host.catalog.project(task.projectId)) return task
    throw new HostError(404, 'project_not_found', 'The project of this schedule no longer exists.')
  }

  /** Throws if the user doesn't trust the task's folder yet. A run itself can't ask anybody. */
  async function requireTrust(command: z.output<typeof CommandSchema>): Promise<void> {
    if (command.kind === 'delete') return
    // A new or changed task is checked as it was sent, and a manual run with the task that is
    // stored.
    const task = 'task' in command ? command.task : records.schedule(command.id)
    // An unknown ID passes here and is left to the scheduler. A manual run is checked even if its
    // schedule is paused, because it starts an agent anyway.
    if (!task || (command.kind !== 'run' && !task.enabled)) return
    const { mode } = task.automation
    const threadId = mode.kind === 'heartbeat' ? mode.targetThreadId : ''
    await requireThreadFolders(host, threadId, { projectId: task.projectId ?? undefined })
  }

  /**
   * When the user has read the result of a run, also marks the run's thread as seen, unless the conversation
   * has continued there.
   */
  function noteThreadSeen({ id, threadId }: StoredRun): void {
    const thread = threadId === undefined ? undefined : host.catalog.thread(threadId)
    // A thread that is working or waiting for an answer must not be marked as seen.
    if (thread?.status !== 'finished') return
    // If the latest message of the user isn't the one that this run sent, somebody or a later run
    // has continued the thread, and reading this result says nothing about the newer part.
    if (histories.items.latestOf(thread.id, 'user_message')?.item.id !== runMessageId(id)) return
    applyThreadCommand(host, { kind: 'acknowledge', threadId: thread.id })
    const rows = [{ ...thread, status: 'idle' as const }]
    // `changeState` runs in a transaction, so clients are told only after the commit and never
    // hear of a change that was rolled back.
    host.store.afterCommit(() => host.events.publish({ type: 'remote-threads-changed', rows }))
  }

  /**
   * Marks results as read when the user has seen their thread. Failures of a heartbeat, which runs in the
   * same thread each time, stay unread: the user may have seen only the end of the thread.
   */
  const stopReading = host.signals.onThreadSeen((threadId) => {
    // If a run opened the thread, its ID can be derived from the first message. This tells that
    // run apart from the heartbeats that came later.
    const first = histories.items.firstRequest(threadId)
    records.markRead(threadId, first && runIdOf(first.id))
  })

  // Returns null for an unknown run and for one without a result, as there is nothing to mark yet.
  // Otherwise changes the result, and the thread where needed, and saves the run.
  function changeState(change: ScheduleRunStateChange): ScheduleRun | null {
    const run = records.run(change.id)
    if (!run?.result) return null
    if ('unread' in change) {
      run.result.unread = change.unread
      if (!change.unread) noteThreadSeen(run)
    } else {
      // Archiving twice keeps the first time: a result archived at 10:00 and again at 11:00 stays
      // at 10:00. Null takes it out of the archive.
      const archivedAt = change.archived ? (run.result.archivedAt ?? new Date().toISOString()) : null
      // Called while the run still has its previous `archivedAt`; the new value is passed
      // separately.
      putRunThreadAway(parts, run, archivedAt)
      run.result.archivedAt = archivedAt
    }
    records.saveRun(run)
    return toldRun(run)
  }

  function toldSchedules(): Schedule[] {
    // Maps each schedule that has a run waiting for a retry to the time of that retry.
    const retries = new Map(
      records
        .openRuns()
        .flatMap(({ scheduleId, phase }) =>
          phase?.kind === 'retry' ? [[scheduleId, new Date(phase.at).toISOString()]] : [],
        ),
    )
    // Without a retry, `retryAt` is undefined and so doesn't appear in the JSON.
    return records.schedules().map((schedule) => ({ ...schedule, retryAt: retries.get(schedule.id) }))
  }

  const routes = [
    get('/api/schedules', 'session:read', () => ({ schedules: toldSchedules() })),
    get('/api/automations', 'session:read', ({ query }) => ({
      schedules: toldSchedules(),
      runs: inbox(query),
      unreadCount: records.unreadCount(),
    })),
    get('/api/schedules/inbox', 'session:read', ({ query }) => ({ runs: inbox(query) })),
    get('/api/schedules/runs', 'session:read', ({ query }) => ({
      runs: records.runsOf(query.get('id') ?? '').map(toldRun),
    })),
    post('/api/schedules/command', 'session:operate', '4 MB', CommandSchema, async ({ body, commit }) => {
      // This check is asynchronous and the callbacks of `commit` aren't, so it has to be done
      // before them.
      await requireTrust(body)
      switch (body.kind) {
        case 'create':
          return commit(() => ({ schedule: scheduler.create(checked(body.task)) }))
        case 'update':
          return commit(() => ({ schedule: scheduler.update(body.id, checked(body.task)) }))
        case 'run':
          return commit(() => ({ schedule: scheduler.runNow(body.id) }))
        case 'delete':
          return scheduler.remove(body.id)
        default:
          // Fails to compile if a new kind of command gets no case above.
          return body satisfies never
      }
    }),
    post('/api/schedules/runs/command', 'session:operate', '64 KB', RunCommandSchema, async ({ body }) =>
      body.kind === 'cancel'
        ? { cancelled: await scheduler.cancelRun(body.id) }
        : { run: host.store.transaction(() => changeState(body.payload)) },
    ),
  ]
  return {
    routes,
    close() {
      // Ends the subscription first, so that no thread signal changes the records while the
      // scheduler is closing.
      stopReading()
      return scheduler.close()
    },
  }
}

/**
 * `phase` is the host's own bookkeeping about a run. Clients only see the retry time derived from
 * it.
 */
const toldRun = ({ phase: _own, ...run }: StoredRun): ScheduleRun => run
