import type { AdapterProcedureName } from '../../contracts/procedures/routes.ts'
import type { RemoteHostClient } from '../client/remoteHostClient.ts'
import type { Payload } from './payloadRewrite.ts'

/** A client operation and the payload members it takes one by one; without members, the whole payload. */
type Adapter = readonly [operation: keyof RemoteHostClient, ...members: string[]]

const adapters: Readonly<Record<AdapterProcedureName, Adapter>> = {
  dbGetProjectNotes: ['projectNotes', 'projectId'],
  dbSetProjectNotes: ['setProjectNotes'],
  getPrWatch: ['getPrWatch'],
  checkPrWatch: ['checkPrWatch'],
  upsertPrWatch: ['upsertPrWatch'],
  upsertForgePrWatch: ['upsertForgePrWatch'],
  deletePrWatch: ['deletePrWatch'],
  syncPrWatchAgent: ['syncPrWatchAgent'],
  dbGetThreadRuntimeItemsPage: ['threadRuntimeItemsPage'],
  dbTruncateThreadRuntimeAfter: ['truncateThreadRuntimeAfter'],
  dbGetThreadPromptIndex: ['threadPromptIndex', 'threadId'],
  dbGetLatestThreadGoalItem: ['latestThreadGoalItem', 'threadId'],
  dbGetThreadCompletedTurns: ['threadCompletedTurns', 'threadId'],
  dbGetThreadContextUsage: ['threadContextUsage', 'threadId'],
  revertCheckpoint: ['checkpointRevert'],
  sendThreadInput: ['sendThreadInput'],
  interruptThread: ['interruptThread', 'threadId'],
  controlThreadGoal: ['controlThreadGoal'],
  setPendingSteer: ['setPendingSteer'],
  clearPendingSteer: ['clearPendingSteer', 'threadId'],
  resolveThreadServerRequest: ['resolveRequest'],
  writeTerminal: ['writeTerminal'],
  resizeTerminal: ['resizeTerminal'],
  getAutomationsSnapshot: ['automationsSnapshot'],
  getScheduleRunInbox: ['scheduleRunInbox'],
  updateScheduleRunState: ['updateScheduleRunState'],
  cancelScheduleRun: ['cancelScheduleRun', 'id'],
  getSchedules: ['schedules'],
  createSchedule: ['createSchedule'],
  updateSchedule: ['updateSchedule', 'id', 'task'],
  deleteSchedule: ['deleteSchedule', 'id'],
  runScheduleNow: ['runScheduleNow', 'id'],
  getScheduleRuns: ['scheduleRuns', 'id'],
}

/** Runs a procedure that hosts serve through requests of their own. */
export function adaptRemoteProcedure(
  client: RemoteHostClient,
  procedure: AdapterProcedureName,
  payload: Payload,
): Promise<unknown> {
  const [operation, ...members] = adapters[procedure]
  const run = client[operation] as (...args: unknown[]) => Promise<unknown>
  return run.apply(client, members.length > 0 ? members.map((member) => payload[member]) : [payload])
}
