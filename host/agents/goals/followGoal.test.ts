import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeEach, expect, it } from 'vitest'
import { testFolder } from '../../git/testRepository.ts'
import { createHistories, type Histories } from '../../history/histories.ts'
import { openStore } from '../../store/openStore.ts'
import { type AgentGoal, isCodexAtWork } from './codexGoal.ts'
import { followGoal } from './followGoal.ts'

let histories: Histories
let goal: AgentGoal | undefined
const start = { goalId: 'g1', objective: 'Bake', status: 'active', tokensUsed: 0, timeUsedSeconds: 0 }
const shown = () => histories.items.latestOf('t', 'goal')?.item
const follow = (tell: (change: object) => Promise<unknown> = async () => undefined) =>
  followGoal({
    threadId: 't',
    read: async () => goal,
    shown,
    tell,
    isAtWork: async () => true,
    record: (events) => histories.apply('t', events),
  })

beforeEach(() => {
  histories = createHistories(openStore(':memory:'))
  goal = { ...start, updatedAt: '2026-01-01T00:00:00Z' }
})

it('shows a goal as one item in the timeline, and updates it when the goal changes or is cleared', async () => {
  await follow().refresh()
  const first = shown()
  expect(first?.payload).toMatchObject({ objective: 'Bake', availableActions: ['edit', 'pause', 'clear'] })
  goal = { ...goal!, status: 'paused' }
  // After a restart of the host, the goal must keep its item in the timeline.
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

it('confirms a changed goal once the agent has stored it, without waiting for the next turn', async () => {
  const endless = new Promise(() => undefined)
  const goals = follow(() => {
    goal = { ...goal!, objective: 'Bake more' }
    return endless
  })
  const goalItemId = 'goal-t-g0'
  const late = goals.change({ threadId: 't', action: 'clear', goalItemId })
  await expect(late).rejects.toMatchObject({ code: 'thread_goal_replaced' })
  await goals.refresh()
  const edit = { action: 'edit', objective: 'Bake more' } as const
  await goals.change({ threadId: 't', ...edit, goalItemId: shown()!.id })
  expect(shown()?.payload.objective).toBe('Bake more')
  const refusing = follow(() => Promise.reject(new Error('Not now')))
  await expect(refusing.change({ threadId: 't', action: 'pause' })).rejects.toThrow('Not now')
  goal = undefined
  await expect(goals.change({ threadId: 't', action: 'pause' })).rejects.toThrow('This thread has no goal.')
})

it('pauses the goal when the user stops the agent', async () => {
  const told: unknown[] = []
  const goals = follow(async (change) => {
    told.push(change)
    goal = { ...goal!, status: 'paused' }
  })
  expect(await goals.isActive()).toBe(true)
  // The host also reads the goal at the end of a turn, perhaps before the agent has paused it. Imitate that
  // here.
  void goals.refresh()
  await goals.rest()
  expect([told, shown()?.payload.status]).toEqual([[{ action: 'pause' }], 'paused'])
  await goals.rest()
  expect([told.length, await goals.isActive()]).toEqual([1, false])
})

it('detects that the agent works by itself even without a goal', async () => {
  goal = undefined
  expect(await follow().isPursued()).toBe(true)
})

it.each([
  ['to be working if it has started a turn', ['task_complete', 'task_started', 'item_completed'], true],
  [
    'to be idle if it has ended its turn',
    ['task_started', 'task_complete', 'thread_settings_applied'],
    false,
  ],
  ['to be idle if it was stopped', ['task_started', 'turn_aborted'], false],
  ['to be working if it started a turn long ago and has not ended it', ['item_completed'], true],
  ['to be idle if it has no session file', undefined, false],
])('considers Codex %s', async (_case, types, expected) => {
  const home = { path: testFolder().path }
  const id = '01a2bae5-115e-71f1-b1bb-b1f9e8953c2c'
  const folder = join(home.path, 'sessions', '2026', '12', '28')
  mkdirSync(folder, { recursive: true })
  const lines = types?.map((type) => `${JSON.stringify({ type: 'event_msg', payload: { type } })}\n`)
  if (lines) writeFileSync(join(folder, `rollout-2026-12-28T04-25-04-${id}.jsonl`), lines.join(''))
  expect(await isCodexAtWork({ home }, id)).toBe(expected)
})
