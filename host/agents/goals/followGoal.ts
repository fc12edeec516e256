import { isSameData } from '../../../renderer/contracts/helpers/isSameData.ts'
import type { ProcedurePayload } from '../../../renderer/contracts/procedures/catalogue.ts'
import type {
  HostRuntimeItem,
  RuntimeEvent,
  RuntimePayload,
} from '../../../renderer/contracts/records/threads/runtimeEvent.ts'
import { HostError } from '../../http/hostError.ts'
import type { AgentGoal } from './codexGoal.ts'

export type GoalChange = ProcedurePayload<'controlThreadGoal'>

/** Keeps the goal that the timeline shows up to date with the one towards which the agent is working. */
export type FollowedGoal = {
  /** Reads the goal again. Never fails. */
  refresh(): Promise<void>
  change(wanted: GoalChange): Promise<void>
  /** Whether the agent will continue with the goal by itself. Never fails. */
  isActive(): Promise<boolean>
  /** Whether the agent is working now, for the goal or for another reason. Never fails. */
  isPursued(): Promise<boolean>
  /**
   * Pauses the goal. Call when the agent is stopped, since it would resume the goal
   * after the next message. Never fails.
   */
  rest(): Promise<void>
}

type Options = {
  threadId: string
  /** Reads the goal that the agent has stored. */
  read(): Promise<AgentGoal | undefined>
  /** The goal's item in the timeline. */
  shown(): HostRuntimeItem | undefined
  /** Sends a change of the goal to the agent. Resolves only after the turn that the change may start. */
  tell(params: { action: string; objective?: string }): Promise<unknown>
  record(events: RuntimeEvent[]): void
  isAtWork(): Promise<boolean>
}

const ACTIONS: Record<string, string[]> = {
  active: ['edit', 'pause', 'clear'],
  complete: ['clear'],
}
const ACTIONS_AT_REST = ['edit', 'resume', 'clear']
const LOOK_AGAIN_MS = 250
const CHANGE_LIMIT_MS = 15_000

export function followGoal({ threadId, read, shown, tell, record, isAtWork }: Options): FollowedGoal {
  let looking = Promise.resolve()
  const itemIdOf = ({ goalId }: AgentGoal) => `goal-${threadId}-${goalId}`

  async function look(): Promise<void> {
    const goal = await read()
    const item = shown()
    const isOpen = item && item.payload.action !== 'cleared'
    const itemId = goal && itemIdOf(goal)
    if (isOpen && item.id !== itemId) {
      const payload: RuntimePayload = { action: 'cleared' }
      record([{ type: 'item.completed', threadId, itemId: item.id, payload }])
    }
    if (!goal || !itemId) return
    const { goalId: _inItsId, ...told } = goal
    const payload = { ...told, availableActions: ACTIONS[goal.status] ?? ACTIONS_AT_REST }
    if (item?.id !== itemId) record([{ type: 'item.started', threadId, itemId, itemType: 'goal', payload }])
    else if (!isSameData({ ...item.payload, ...payload }, item.payload))
      record([{ type: 'item.updated', threadId, itemId, payload }])
  }

  /** Reads the goal after any refresh in progress has ended, because that one may have read it too early. */
  const refresh = () => (looking = looking.then(look).catch(() => undefined))
  const isActive = () =>
    read().then(
      (goal) => goal?.status === 'active',
      () => false,
    )

  return {
    refresh,
    isActive,
    isPursued: () => isAtWork().catch(() => false),
    async rest() {
      if (await isActive()) await tell({ action: 'pause' }).catch(() => undefined)
      await refresh()
    },
    async change({ threadId: _own, goalItemId, ...wanted }) {
      const before = await read()
      if (!before) throw new HostError(409, 'thread_goal_none', 'This thread has no goal.')
      if (goalItemId !== undefined && goalItemId !== itemIdOf(before)) {
        const message = 'The agent has a different goal now, so nothing was changed.'
        throw new HostError(409, 'thread_goal_replaced', message)
      }
      let outcome: { error?: unknown } | undefined
      const done = tell(wanted.action === 'edit' ? { ...wanted, action: 'set' } : wanted).then(
        () => void (outcome = {}),
        (error: unknown) => void (outcome = { error }),
      )
      const limit = Date.now() + CHANGE_LIMIT_MS
      const isAsBefore = (now: AgentGoal | undefined) =>
        now?.goalId === before.goalId && now.status === before.status && now.objective === before.objective
      while (!outcome && isAsBefore(await read())) {
        if (Date.now() > limit)
          throw new HostError(504, 'thread_goal_unanswered', 'The agent did not answer in time.')
        await Promise.race([done, new Promise((resolve) => setTimeout(resolve, LOOK_AGAIN_MS))])
      }
      await refresh()
      if (outcome && 'error' in outcome) throw outcome.error
    },
  }
}
