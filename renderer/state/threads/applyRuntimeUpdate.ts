/*
 * Turns a host's report about one thread into a partial app state for the store to merge. The
 * thread's row is updated first: its status and attention, then pending config, turn times and
 * remaining fields, each step using the results before it. Maps that are kept by thread id are
 * added around that row. In a report an omitted field mostly means no news, while null is a
 * statement of its own, so the two must not be confused.
 */
import { slashCommandListsEqual } from '../../contracts/records/agents/agentStatus.ts'
import type { ThreadRuntimeUpdate } from '../../contracts/records/hosts/hostEvent.ts'
import { isTurnActiveStatus, type SessionRef, type Thread } from '../../contracts/records/threads/thread.ts'
import type { ThreadConfig } from '../../contracts/records/threads/threadConfig.ts'
import { threadConfigsEqual } from '../../contracts/records/threads/threadConfigEquality.ts'
import {
  recordReportedTurn,
  recordTurnFromThreadRow,
  turnTimesForStatus,
} from '../conversation/items/turns.ts'
import { dropKey, setKey, withFields } from '../app/recordKeys.ts'
import { isSideChatThread } from '../app/sideChats.ts'
import type { AppState } from '../app/types.ts'
import { prunePendingThreadConfigs, withoutFinishedPlan } from './pendingConfig.ts'
import { withPending } from './pendingThread.ts'
import { configAfterReport } from './reportedConfig.ts'
import { statusAfterUpdate } from './threadStatus.ts'

/** Applies a host's report of a thread's live state. Unchanged records and maps keep their identity. */
export function applyRuntimeUpdate(
  state: AppState,
  threadId: string,
  update: ThreadRuntimeUpdate,
  now: string,
): Partial<AppState> {
  const { config, threadMentionToolsAvailable } = update
  const lastConfig = state.lastRuntimeConfigByThreadId[threadId]
  const hasNewConfig = config !== undefined && !threadConfigsEqual(lastConfig, config)
  const thread = state.threads.find(({ id }) => id === threadId)
  // For a thread that isn't in the list no row is made, yet its launch config, runtime config and
  // mention tools are still recorded.
  const row = thread && updateRow(state, thread, update, hasNewConfig, now)
  const threads = row?.threads ?? state.threads
  // The row is spread first so that the pruned pending map replaces the one it carries. Pruning
  // uses the new threads, not those in `state`.
  return {
    ...row,
    pendingByThreadId: prunePendingThreadConfigs(row?.pendingByThreadId ?? state.pendingByThreadId, threads),
    runtimeLaunchConfigByThreadId: withLaunchConfig(
      state.runtimeLaunchConfigByThreadId,
      threadId,
      update.launchConfig,
    ),
    ...(hasNewConfig && {
      lastRuntimeConfigByThreadId: setKey(state.lastRuntimeConfigByThreadId, threadId, config),
    }),
    ...(threadMentionToolsAvailable !== undefined && {
      threadMentionToolsAvailableByThreadId: setKey(
        state.threadMentionToolsAvailableByThreadId,
        threadId,
        threadMentionToolsAvailable,
      ),
    }),
  }
}

function updateRow(
  state: AppState,
  thread: Thread,
  update: ThreadRuntimeUpdate,
  hasNewConfig: boolean,
  now: string,
): Partial<AppState> {
  const isVisible = isShown(state, thread.id)
  const { standing, pending: held } = statusAfterUpdate(thread, update, state.pendingByThreadId, isVisible)
  const { status, attention } = standing
  // A report without a config is judged by the last one that was received.
  const reported = update.config ?? state.lastRuntimeConfigByThreadId[thread.id]
  const pending = withPending(held, thread.id, {
    config: withoutFinishedPlan(held[thread.id]?.config, status, reported),
  })
  // The turn times are worked out from a copy with the newly reported waiting time. `thread` stays
  // untouched because later steps compare against it.
  const counted = { ...thread, turnWaitedMs: update.turnWaitedMs ?? thread.turnWaitedMs }
  const { completedTurn } = update
  // Prefer the host's time. This device's clock may be ahead: the turn would then end later here than on the
  // host, and a report that the user has seen the turn on another device would be ignored.
  const nowIso = completedTurn?.endedAt ?? now
  const times = turnTimesForStatus(counted, status, { enteredLiveAt: now, nowIso })
  // True only for the step into `working`. Repeated working reports must not clear `done` or the
  // interrupted turn again.
  const startsWorking = update.status === 'working' && thread.status !== 'working'
  // Fields left out keep their value, while those set to undefined are cleared, such as `turnId`
  // once no turn is active. For `interruptedTurn`, null clears it, and an omitted value clears it
  // only when work starts.
  const next = withFields(thread, {
    status,
    attention,
    ...times,
    turnId: isTurnActiveStatus(status) ? (update.turnId ?? thread.turnId) : undefined,
    config: configAfterReport(thread, update, hasNewConfig, pending[thread.id]?.config),
    canResumeWithConfig: update.canResumeWithConfig,
    updatedAt: activityTime(thread, update, startsWorking, now),
    errorMessage: status === 'error' ? (update.errorMessage ?? thread.errorMessage) : undefined,
    ...(startsWorking && thread.done && { done: false, doneAt: undefined }),
    ...(update.sessionRef &&
      isOtherSession(thread.sessionRef, update.sessionRef) && { sessionRef: update.sessionRef }),
    ...(update.threadStatusSource && { threadStatusSource: update.threadStatusSource }),
    ...reportedOptions(thread, update),
    ...((update.interruptedTurn !== undefined || startsWorking) && {
      interruptedTurn: update.interruptedTurn
        ? sameJson(thread.interruptedTurn, update.interruptedTurn)
        : undefined,
    }),
  })
  // Counts statements, not changes: a second identical report, or one with null, raises the number
  // from 1 to 2.
  const statements = state.interruptedTurnStatementsByThreadId
  const stated: Partial<AppState> = {
    pendingByThreadId: pending,
    ...(completedTurn && recordReportedTurn(state, thread.id, completedTurn)),
    ...(update.interruptedTurn !== undefined && {
      interruptedTurnStatementsByThreadId: setKey(statements, thread.id, (statements[thread.id] ?? 0) + 1),
    }),
  }
  // Even if the row is the same, the pending map, a completed turn and the statement count must
  // still reach the store.
  if (next === thread) return stated
  // The turn is derived from the row only if the host didn't report a completed one, so it isn't
  // recorded twice.
  return {
    ...stated,
    ...(!completedTurn && recordTurnFromThreadRow(state, thread.id, thread, times)),
    threads: state.threads.map((held) => (held === thread ? next : held)),
  }
}

function isShown({ view }: AppState, threadId: string): boolean {
  // Side chats count as visible in every view, as they don't depend on the panes.
  return (view.kind === 'thread' && view.panes.includes(threadId)) || isSideChatThread(threadId)
}

function activityTime(
  thread: Thread,
  update: ThreadRuntimeUpdate,
  startsWorking: boolean,
  now: string,
): string {
  if (update.updatedAt && update.status === 'working') return update.updatedAt
  // Compares the times as text, which needs one common format. If work starts at 10:03 by the
  // local clock and the thread says 10:05, it keeps 10:05.
  return startsWorking && now > thread.updatedAt ? now : thread.updatedAt
}

/**
 * Returns the slash commands and options that the host has reported. Keeps the stored ones if they are equal,
 * because new objects would render the composer again.
 */
export function reportedOptions(
  thread: Thread,
  report: Pick<ThreadRuntimeUpdate, 'slashCommands' | 'sessionConfigOptions'>,
): Pick<Partial<Thread>, 'slashCommands' | 'sessionConfigOptions'> {
  const { slashCommands, sessionConfigOptions } = report
  return {
    ...(slashCommands && !slashCommandListsEqual(thread.slashCommands, slashCommands) && { slashCommands }),
    ...(sessionConfigOptions !== undefined && {
      sessionConfigOptions: sameJson(thread.sessionConfigOptions, sessionConfigOptions),
    }),
  }
}

function isOtherSession(held: SessionRef | undefined, reported: SessionRef): boolean {
  // If no session is held, the first comparison is already true, so `held` is defined when the
  // second one reads it.
  return (
    held?.providerSessionId !== reported.providerSessionId ||
    held.executionIdentity !== reported.executionIdentity
  )
}

/** Returns the stored value if both are equal as JSON. Null and undefined are not equal. */
function sameJson<T>(held: T | undefined, reported: T): T {
  // The order of keys matters: equal fields in another order count as a change and only cost a new
  // reference.
  return held !== undefined && JSON.stringify(held) === JSON.stringify(reported) ? held : reported
}

function withLaunchConfig(
  configs: Record<string, ThreadConfig>,
  threadId: string,
  launchConfig: ThreadConfig | null | undefined,
): Record<string, ThreadConfig> {
  // Undefined leaves the stored config alone, null removes it, and an equal config keeps the map's
  // identity.
  if (launchConfig === undefined) return configs
  if (launchConfig === null) return dropKey(configs, threadId)
  return threadConfigsEqual(configs[threadId], launchConfig)
    ? configs
    : setKey(configs, threadId, launchConfig)
}
