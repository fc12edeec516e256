/*
 * Maps each procedure that has a dedicated host request to the client method that performs it.
 * `adaptRemoteProcedure` looks up the function by name and calls it with the client and payload,
 * returning the client's promise unchanged, so a rejection reaches the caller. The functions keep
 * no state and only reshape arguments: some pass the payload whole, others take out the single id
 * that the client method expects.
 */
import type { ProcedurePayload } from '../../contracts/procedures/catalogue.ts'
import type { AdapterProcedureName } from '../../contracts/procedures/routes.ts'
import type { RemoteHostClient } from '../client/remoteHostClient.ts'
import type { Payload } from './payloadRewrite.ts'

/**
 * Requires a function for every adapter procedure, so adding a name to the routes without one here
 * fails type checking. Each function also gets the payload type of its own procedure.
 */
type Adapters = {
  readonly [Name in AdapterProcedureName]: (
    client: RemoteHostClient,
    payload: ProcedurePayload<Name>,
  ) => Promise<unknown>
}

const adapters: Adapters = {
  dbGetProjectNotes: (client, { projectId }) => client.projectNotes(projectId),
  dbSetProjectNotes: (client, save) => client.setProjectNotes(save),
  getPrWatch: (client, request) => client.getPrWatch(request),
  checkPrWatch: (client, request) => client.checkPrWatch(request),
  upsertPrWatch: (client, watch) => client.upsertPrWatch(watch),
  upsertForgePrWatch: (client, watch) => client.upsertForgePrWatch(watch),
  deletePrWatch: (client, request) => client.deletePrWatch(request),
  syncPrWatchAgent: (client, request) => client.syncPrWatchAgent(request),
  dbGetThreadRuntimeItemsPage: (client, request) => client.threadRuntimeItemsPage(request),
  dbTruncateThreadRuntimeAfter: (client, request) => client.truncateThreadRuntimeAfter(request),
  dbGetThreadPromptIndex: (client, { threadId }) => client.threadPromptIndex(threadId),
  dbGetLatestThreadGoalItem: (client, { threadId }) => client.latestThreadGoalItem(threadId),
  dbGetThreadCompletedTurns: (client, { threadId }) => client.threadCompletedTurns(threadId),
  dbGetThreadContextUsage: (client, { threadId }) => client.threadContextUsage(threadId),
  revertCheckpoint: (client, request) => client.checkpointRevert(request),
  sendThreadInput: (client, input) => client.sendThreadInput(input),
  interruptThread: (client, request) => client.interruptThread(request),
  controlThreadGoal: (client, request) => client.controlThreadGoal(request),
  setPendingSteer: (client, input) => client.setPendingSteer(input),
  clearPendingSteer: (client, steer) => client.clearPendingSteer(steer),
  resolveThreadServerRequest: (client, answer) => client.resolveRequest(answer),
  writeTerminal: (client, input) => client.writeTerminal(input),
  resizeTerminal: (client, size) => client.resizeTerminal(size),
  readTerminalProgram: (client, terminal) => client.terminalProgram(terminal),
  getAutomationsSnapshot: (client, query) => client.automationsSnapshot(query),
  getScheduleRunInbox: (client, query) => client.scheduleRunInbox(query),
  updateScheduleRunState: (client, change) => client.updateScheduleRunState(change),
  cancelScheduleRun: (client, { id }) => client.cancelScheduleRun(id),
  // Ignores the payload, because the client method takes no arguments.
  getSchedules: (client) => client.schedules(),
  // Separates `commandId` from the task, so `{ commandId, ...fields }` becomes two arguments and
  // the id isn't sent as a field of the task.
  createSchedule: (client, { commandId, ...task }) => client.createSchedule(task, commandId),
  updateSchedule: (client, { id, task }) => client.updateSchedule(id, task),
  deleteSchedule: (client, { id }) => client.deleteSchedule(id),
  runScheduleNow: (client, { id }) => client.runScheduleNow(id),
  getScheduleRuns: (client, { id }) => client.scheduleRuns(id),
}

/**
 * Runs a procedure for which hosts have a dedicated request. The payload was already validated by the
 * procedure catalogue.
 */
export function adaptRemoteProcedure(
  client: RemoteHostClient,
  procedure: AdapterProcedureName,
  payload: Payload,
): Promise<unknown> {
  // For a name known only at run time, TypeScript can't match the payload to one function's
  // parameter. The cast gives up that check, so the caller must pass the payload that belongs to
  // `procedure`.
  const run = adapters[procedure] as (client: RemoteHostClient, payload: Payload) => Promise<unknown>
  return run(client, payload)
}
