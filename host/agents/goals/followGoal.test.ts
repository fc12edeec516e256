import { beforeEach, expect, it } from 'vitest'
import { createHistories, type Histories } from '../../history/histories.ts'
import { openStore } from '../../store/openStore.ts'
import type { AgentGoal } from './codexGoal.ts'
import { followGoal } from './followGoal.ts'

let histories: Histories
let goal: AgentGoal | undefined
const start = { goalId: 'g1', objective: 'Bake', status: 'active', tokensUsed: 0, timeUsedSeconds: 0 }
const shown = () => histories.items.latestOf('t', 'goal')?.item
const follow = (tell: () => Promise<unknown> = async () => undefined) =>
  followGoal({
    threadId: 't',
    read: async () => goal,
    shown,
    tell,
    record: (events) => histories.apply('t', events),
  })

beforeEach(() => {
  histories = createHistories(openStore(':memory:'))
  goal = { ...start, updatedAt: '2026-01-01T00:00:00Z' }
})

it('shows the present goal once, whoever looks, and none that is gone', async () => {
  await follow().refresh()
  const first = shown()
  expect(first?.payload).toMatchObject({ objective: 'Bake', availableActions: ['edit', 'pause', 'clear'] })
  goal = { ...goal!, status: 'paused' }
  // After a restart of the host, somebody new looks.
  await follow().refresh()
  expect(shown()).toMatchObject({
    id: first?.id,
    payload: { status: 'paused', availableActions: ['edit', 'resume', 'clear'] },
  })
  goal = { ...goal, goalId: 'g2', objective: 'Sell' }
  await follow().refresh()
  expect(shown()?.payload.objective).toBe('Sell')
  goal = undefined
  await follow().refresh()
  expect(shown()?.payload.action).toBe('cleared')
})

it('has taken a change once the agent keeps it, though the turn that it starts goes on', async () => {
  const endless = new Promise(() => undefined)
  const goals = follow(() => {
    goal = { ...goal!, objective: 'Bake more' }
    return endless
  })
  await goals.change({ threadId: 't', action: 'edit', objective: 'Bake more' })
  expect(shown()?.payload.objective).toBe('Bake more')
  const refusing = follow(() => Promise.reject(new Error('Not now')))
  await expect(refusing.change({ threadId: 't', action: 'pause' })).rejects.toThrow('Not now')
  goal = undefined
  await expect(goals.change({ threadId: 't', action: 'pause' })).rejects.toThrow('This thread has no goal.')
})
