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

/** What a thread's agent works towards, as an item of its timeline. */
export type FollowedGoal = {
  /** Looks whether there is news. Never fails. */
  refresh(): Promise<void>
  change(wanted: GoalChange): Promise<void>
}

type Options = {
  threadId: string
  /** As the agent keeps it. */
  read(): Promise<AgentGoal | undefined>
  /** As the thread shows it. */
  shown(): HostRuntimeItem | undefined
  /** Answers only once the turn has ended that the change may start. */
  tell(params: { action: string; objective?: string }): Promise<unknown>
  record(events: RuntimeEvent[]): void
}

const ACTIONS: Record<string, string[]> = {
  active: ['edit', 'pause', 'clear'],
  complete: ['clear'],
}
const ACTIONS_AT_REST = ['edit', 'resume', 'clear']
const LOOK_AGAIN_MS = 250
const CHANGE_LIMIT_MS = 15_000

export function followGoal({ threadId, read, shown, tell, record }: Options): FollowedGoal {
  let looking: Promise<void> | undefined

  async function look(): Promise<void> {
    const goal = await read()
    const item = shown()
    const isOpen = item && item.payload.action !== 'cleared'
    const itemId = goal && `goal-${threadId}-${goal.goalId}`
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

  async function refresh(): Promise<void> {
    looking ??= look()
      .catch(() => undefined)
      .finally(() => (looking = undefined))
    return looking
  }

  return {
    refresh,
    async change({ threadId: _own, ...wanted }) {
      const before = await read()
      if (!before) throw new HostError(409, 'thread_goal_none', 'This thread has no goal.')
      let failure: { error: unknown } | undefined
      const done = tell(wanted.action === 'edit' ? { ...wanted, action: 'set' } : wanted).catch(
        (error: unknown) => void (failure = { error }),
      )
      const limit = Date.now() + CHANGE_LIMIT_MS
      const isAsBefore = (now: AgentGoal | undefined) =>
        now?.goalId === before.goalId && now.status === before.status && now.objective === before.objective
      while (!failure && Date.now() < limit && isAsBefore(await read()))
        await Promise.race([done, new Promise((resolve) => setTimeout(resolve, LOOK_AGAIN_MS))])
      await refresh()
      if (failure) throw failure.error
    },
  }
}
