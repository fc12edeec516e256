import { isSameData } from '../../../renderer/contracts/helpers/isSameData.ts'
import type { UsageEvent } from '../../../renderer/contracts/records/usage/profile.ts'
import type { UsageWindow } from '../../../renderer/contracts/records/usage/usageSnapshot.ts'
import { writeIfRoom } from '../../store/diskFailure.ts'
import type { Store } from '../../store/openStore.ts'
import { readPlanLimits, savePlanLimits } from './planLimits.ts'
import type { Spent, Tokens } from './turnMeter.ts'

export type TurnUsage = {
  member?: string
  provider: string
  model: string | undefined
  tokens?: Tokens
  costUsd?: number
}

export type SpentInTurn = Spent & {
  threadId: string
  /**
   * Which agent the record is about: `helper` for an agent to which the thread's agent has delegated a task,
   * or `role:` and an id if it has a role. Undefined for the thread's own agent.
   */
  member?: string
  provider: string
  model: string | undefined
  /**
   * The session that the cost belongs to. Agents only report what the whole session has cost so far, so a
   * turn's cost is the difference from the session's previous turn.
   */
  sessionId: string
  /** Whether the session has earlier turns, whose cost may not be recorded here. */
  isResumed?: boolean
  /** The turn's duration. If a turn has several records, only the last one has it. */
  durationMs?: number | undefined
}

/**
 * Stores what each turn has used, and events that clients report for the statistics. The rows outlive their
 * threads.
 */
export type UsageLog = {
  recordTurn(turn: SpentInTurn): void
  /** Stores the limits of the account's plan, as the agent has just reported them. */
  recordLimits(provider: string, windows: readonly UsageWindow[]): void
  append(events: readonly UsageEvent[]): void
  turnsOf(threadId: string): TurnUsage[]
}

export function createUsageLog(store: Store, onTurn?: (provider: string) => void): UsageLog {
  const insert = store.prepare('INSERT INTO usage_events (at, kind, thread_id, record) VALUES (?, ?, ?, ?)')
  const ofThread = store.prepare(
    "SELECT record FROM usage_events WHERE thread_id = ? AND kind = 'turn' ORDER BY key",
  )
  const lastSum = store.prepare(`
    SELECT record ->> 'sessionCostUsd' AS sum FROM usage_events
    WHERE thread_id = ? AND record ->> 'sessionId' = ? AND sum IS NOT NULL ORDER BY key DESC LIMIT 1`)
  return {
    recordTurn({ threadId, isResumed = false, helpersCostUsd = 0, ...turn }) {
      const { sessionCostUsd: sum, sessionId } = turn
      // The agent reports what the whole session has cost. For an imported session, that includes everything
      // before the import, so the cost of the first turn here is unknown.
      const before = lastSum.get<{ sum: number }>(threadId, sessionId)?.sum ?? (isResumed ? undefined : 0)
      const isKnown = sum !== undefined && before !== undefined
      // If the reported sum is lower than before, the agent has begun at zero again, for instance after a
      // command that clears the conversation.
      const costUsd = isKnown ? (sum < before ? sum : sum - before) + helpersCostUsd : undefined
      writeIfRoom(() => insert.run(Date.now(), 'turn', threadId, JSON.stringify({ ...turn, costUsd })))
      if (onTurn) store.afterCommit(() => onTurn(turn.provider))
    },
    recordLimits(provider, windows) {
      const isNews = !isSameData(readPlanLimits(store, provider), windows)
      writeIfRoom(() => savePlanLimits(store, provider, windows))
      if (isNews && onTurn) store.afterCommit(() => onTurn(provider))
    },
    append: (events) =>
      store.transaction(() => {
        for (const { ts, kind, ...rest } of events) insert.run(ts, kind, null, JSON.stringify(rest))
      }),
    turnsOf: (threadId) =>
      ofThread.all<{ record: string }>(threadId).map(({ record }) => JSON.parse(record) as TurnUsage),
  }
}
