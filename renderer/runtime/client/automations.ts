import * as z from 'zod'
import type { ProcedurePayload } from '../../contracts/procedures/catalogue.ts'
import { flag, lazy } from '../../contracts/kit.ts'
import { PrWatchSchema, type PrWatch } from '../../contracts/records/automation/prWatch.ts'
import {
  AutomationsSnapshotSchema,
  ScheduleRunSchema,
  ScheduleSchema,
  type AutomationsSnapshot,
  type Schedule,
  type ScheduleRun,
  type ScheduleRunQuery,
  type ScheduleRunStateChange,
  type ScheduleTask,
} from '../../contracts/records/automation/schedule.ts'
import { HEADERS } from '../../contracts/wire/names.ts'
import { withQuery } from './apiPath.ts'
import { HostServices } from './services.ts'

type ScheduleCommand =
  | { kind: 'create'; task: ScheduleTask }
  | { kind: 'update'; id: string; task: ScheduleTask }
  | { kind: 'delete' | 'run'; id: string }

const SchedulesSchema = lazy(() => z.looseObject({ schedules: z.array(ScheduleSchema) }))
const ScheduleAnswerSchema = lazy(() => z.looseObject({ schedule: ScheduleSchema.nullish() }))
const RunsSchema = lazy(() => z.looseObject({ runs: z.array(ScheduleRunSchema) }))
const RunAnswerSchema = lazy(() => z.looseObject({ run: ScheduleRunSchema.nullish() }))
const CancellationSchema = lazy(() => z.looseObject({ cancelled: flag.optional() }))
const WatchAnswerSchema = lazy(() => z.looseObject({ watch: PrWatchSchema.nullish() }))

/** Requests for a host's automations: scheduled runs, and pull requests that it watches. */
export class HostAutomations extends HostServices {
  async schedules(): Promise<Schedule[]> {
    return (await this.ask({ path: '/api/schedules', record: SchedulesSchema, label: 'schedules' })).schedules
  }

  async scheduleCommand(command: ScheduleCommand, commandId?: string): Promise<Schedule | undefined> {
    const headers = commandId ? { [HEADERS.commandId]: commandId } : undefined
    const request = { method: 'POST', path: '/api/schedules/command', headers, body: command } as const
    const answer = await this.ask({ ...request, record: ScheduleAnswerSchema, label: 'schedule command' })
    return answer.schedule ?? undefined
  }

  async createSchedule(task: ScheduleTask, commandId?: string): Promise<Schedule> {
    return returned(await this.scheduleCommand({ kind: 'create', task }, commandId), 'created schedule')
  }

  async updateSchedule(id: string, task: ScheduleTask): Promise<Schedule> {
    return returned(await this.scheduleCommand({ kind: 'update', id, task }), 'updated schedule')
  }

  async deleteSchedule(id: string): Promise<void> {
    await this.scheduleCommand({ kind: 'delete', id })
  }

  async runScheduleNow(id: string): Promise<Schedule> {
    return returned(await this.scheduleCommand({ kind: 'run', id }), 'running schedule')
  }

  async scheduleRuns(id: string): Promise<ScheduleRun[]> {
    const path = withQuery('/api/schedules/runs', { id })
    return (await this.ask({ path, record: RunsSchema, label: 'schedule runs' })).runs
  }

  /**
   * Returns the schedules together with the first page of the inbox, which lists the results of scheduled
   * runs.
   */
  automationsSnapshot(query: ScheduleRunQuery): Promise<AutomationsSnapshot> {
    const path = inboxPath('/api/automations', query)
    return this.ask({ path, record: AutomationsSnapshotSchema, label: 'automation results' })
  }

  async scheduleRunInbox(query: ScheduleRunQuery): Promise<ScheduleRun[]> {
    const path = inboxPath('/api/schedules/inbox', query)
    return (await this.ask({ path, record: RunsSchema, label: 'run inbox' })).runs
  }

  async updateScheduleRunState(payload: ScheduleRunStateChange): Promise<ScheduleRun | null> {
    const body = { kind: 'update-state', payload }
    const request = { method: 'POST', path: '/api/schedules/runs/command', body } as const
    return (await this.ask({ ...request, record: RunAnswerSchema, label: 'run state' })).run ?? null
  }

  async cancelScheduleRun(id: string): Promise<boolean> {
    const body = { kind: 'cancel', id }
    const request = { method: 'POST', path: '/api/schedules/runs/command', body } as const
    const answer = await this.ask({ ...request, record: CancellationSchema, label: 'run cancellation' })
    return answer.cancelled ?? false
  }

  async getPrWatch({ projectId, prNumber }: ProcedurePayload<'getPrWatch'>): Promise<PrWatch | undefined> {
    const path = withQuery('/api/pr-watches', { projectId, prNumber })
    return (await this.ask({ path, record: WatchAnswerSchema, label: 'PR automation' })).watch ?? undefined
  }

  checkPrWatch(request: ProcedurePayload<'checkPrWatch'>): Promise<void> {
    return this.tell({ path: '/api/pr-watches/check', body: request })
  }

  upsertPrWatch(request: ProcedurePayload<'upsertPrWatch'>): Promise<PrWatch> {
    return this.#saveWatch('/api/pr-watches', request)
  }

  upsertForgePrWatch(request: ProcedurePayload<'upsertForgePrWatch'>): Promise<PrWatch> {
    return this.#saveWatch('/api/pr-watches/scoped', request)
  }

  deletePrWatch(request: ProcedurePayload<'deletePrWatch'>): Promise<void> {
    return this.tell({ method: 'DELETE', path: '/api/pr-watches', body: request })
  }

  syncPrWatchAgent(request: ProcedurePayload<'syncPrWatchAgent'>): Promise<void> {
    return this.tell({ path: '/api/pr-watches/agent', body: request })
  }

  async #saveWatch(path: string, body: object): Promise<PrWatch> {
    const request = { method: 'POST', path, body } as const
    const { watch } = await this.ask({ ...request, record: WatchAnswerSchema, label: 'PR automation' })
    return returned(watch, 'PR automation state')
  }
}

/** Adds the query to the path, without its empty values. */
function inboxPath(path: string, { filter, limit, cursor, search }: ScheduleRunQuery): string {
  return withQuery(path, {
    filter,
    limit: limit || undefined,
    cursor: cursor || undefined,
    search: search || undefined,
  })
}

function returned<T>(value: T | null | undefined, what: string): T {
  if (value) return value
  throw new Error(`The desktop did not return the ${what}.`)
}
