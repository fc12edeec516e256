import * as z from 'zod'
import { lazy, nonEmpty, text } from '../../kit.ts'
import {
  type AutomationsSnapshot,
  type Schedule,
  type ScheduleRun,
  ScheduleRunQuerySchema,
  ScheduleRunStateChangeSchema,
  ScheduleTaskSchema,
} from '../../records/automation/schedule.ts'
import { ModelSelectionSchema } from '../../records/threads/threadConfig.ts'
import { defineProcedureGroup, unchecked } from '../define.ts'

const byId = lazy(() => z.object({ id: nonEmpty }))

export const scheduleProcedures = defineProcedureGroup('main-local', {
  getSchedules: { result: unchecked<Schedule[]>(), adapter: 'desktop' },
  /** Idempotent: a retry with the same `commandId` returns the schedule that the first call created. */
  createSchedule: {
    payload: () => ScheduleTaskSchema.extend({ commandId: nonEmpty.optional() }),
    result: unchecked<Schedule>(),
    adapter: 'desktop',
  },
  updateSchedule: {
    payload: () => byId.extend({ task: ScheduleTaskSchema }),
    result: unchecked<Schedule>(),
    adapter: 'desktop',
  },
  deleteSchedule: { payload: byId, adapter: 'desktop' },
  runScheduleNow: { payload: byId, result: unchecked<Schedule>(), adapter: 'desktop' },

  getAutomationsSnapshot: {
    payload: ScheduleRunQuerySchema,
    result: unchecked<AutomationsSnapshot>(),
    adapter: 'desktop',
  },
  getScheduleRunInbox: {
    payload: ScheduleRunQuerySchema,
    result: unchecked<ScheduleRun[]>(),
    adapter: 'desktop',
  },
  getScheduleRuns: { payload: byId, result: unchecked<ScheduleRun[]>(), adapter: 'desktop' },
  updateScheduleRunState: {
    payload: ScheduleRunStateChangeSchema,
    result: unchecked<ScheduleRun | null>(),
    adapter: 'desktop',
  },
  cancelScheduleRun: { payload: byId, result: unchecked<boolean>(), adapter: 'desktop' },

  /** Asks an agent whether a run has met the schedule's completion condition. */
  evaluateScheduleCompletion: {
    transport: 'supervisor',
    payload: () =>
      z.object({
        evaluationId: nonEmpty,
        agentKind: nonEmpty,
        selection: ModelSelectionSchema,
        condition: text,
        transcript: text,
      }),
    result: unchecked<{ met: boolean; reason: string; confidence: number }>(),
  },
  cancelScheduleCompletionEvaluation: {
    transport: 'supervisor',
    payload: () => z.object({ evaluationId: nonEmpty }),
  },
})
