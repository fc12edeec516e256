/*
 * Tests the scheduler end to end with an in-memory database, fake agents and a fake clock. `setUp`
 * creates a host with one schedule, and `until` moves the clock from timer to timer, letting
 * promises settle in between. Tests change how the fake agent answers, then compare the stored
 * runs, written as "minute status reason", and the minute of the next run. All minutes count from
 * `START`, so the first run is normally due at minute 10. A restart builds a second scheduler on
 * the same store, so whatever survives it must have been in the database.
 */
import { setImmediate as settle } from 'node:timers/promises'
import { describe, expect, it, vi } from 'vitest'
import {
  normalizeScheduleAutomation,
  type ScheduleAutomation,
  type ScheduleTask,
} from '../../renderer/contracts/records/automation/schedule.ts'
import { openStore } from '../store/openStore.ts'
import type { Judgement, RunEnd } from './performRun.ts'
import { createScheduler } from './scheduler.ts'
import { createScheduleStore } from './scheduleStore.ts'

const START = Date.parse('2026-01-05T10:00Z')
const MINUTE = 60_000
const DONE: RunEnd = { status: 'succeeded', summary: 'Done' }
const BROKEN: RunEnd = { status: 'failed', error: 'Broken' }
/**
 * The fake `isPlanUsedUp` compares errors with exactly this text, so a failure counts as a used-up
 * plan only if it carries this constant.
 */
const LIMIT = 'You have hit your limit.'

/** Creates a schedule for every ten minutes, on a host whose clock and agents the test controls. */
function setUp(automation: Partial<ScheduleAutomation> = {}) {
  // Created once per test, outside `startHost`, so that a restarted host finds the runs and times
  // its predecessor stored.
  const store = openStore(':memory:')
  const records = createScheduleStore(store)
  let now = START
  let timer: { at: number; act: () => void } | undefined
  const agent = {
    prompts: 0,
    /** The attempts whose threads were marked as done. */
    putAway: new Set<number>(),
    /** Whether the agent hangs while it starts. */
    isStuck: false,
    /** How the agent's work ends. If undefined, the agent works until `finish` is called. */
    answer: DONE as RunEnd | undefined,
    // `work` replaces this and `goOn` at each prompt, so both belong to the run prompted last. To
    // reach an earlier run, a test must keep a copy before the next one starts.
    finish: (_end: RunEnd) => {},
    /** Ends the work after the user has answered the agent's question. */
    goOn: (_end: RunEnd) => {},
    judge: (): Judgement => ({ met: false, reason: '', confidence: 1 }),
  }
  // Each call gives a scheduler with fresh memory (attempts, deadlines, unsaved outcomes) on the
  // same store, agent and clock, which is what a new process would have.
  const startHost = () =>
    createScheduler(
      { store, log() {} },
      records,
      {
        work: ({ signal, onPrompted, onAnswered }) =>
          new Promise((resolve) => {
            // Registered before the check for a stuck agent, so that even an agent that never
            // starts can be stopped. The scheduler merges the reason of the abort over this
            // status, so a time limit is still recorded as failed.
            signal.addEventListener('abort', () => resolve({ status: 'cancelled' }))
            // Returning before `onPrompted` leaves the run in its starting phase, which tells a
            // restarted host that the agent never got the prompt.
            if (agent.isStuck) return
            onPrompted()
            agent.prompts += 1
            agent.finish = resolve
            agent.goOn = onAnswered!
            if (agent.answer) resolve(agent.answer)
          }),
        judge: async () => agent.judge(),
        isPlanUsedUp: (_kind, error) => error === LIMIT,
        putAway: ({ attempt }) => void agent.putAway.add(attempt),
        isSeen: () => false,
      },
      {
        now: () => now,
        after(delayMs, act) {
          // One slot is enough because the scheduler cancels its timer before it sets another. A
          // second host overwrites the slot, so the first one never wakes again.
          timer = { at: now + delayMs, act }
          return () => (timer = undefined)
        },
      },
    )
  // Tests pass this same task to `update`, and its unchanged recurrence is what lets a schedule
  // keep its next time. The policy `skip` comes before the spread, so a test can override it.
  const task: ScheduleTask = {
    name: 'Check',
    prompt: 'Check',
    agentKind: 'any',
    projectId: null,
    config: { model: 'any' },
    recurrence: { kind: 'interval', every: 10, unit: 'minutes' },
    automation: normalizeScheduleAutomation({ misfirePolicy: 'skip', ...automation }),
    enabled: true,
  }
  const scheduler = startHost()
  const { id } = scheduler.create(task)
  // Rounds to the nearest minute: a run that starts at 10 minutes and 55 seconds is shown as 11.
  const minuteOf = (time: string) => Math.round((Date.parse(time) - START) / MINUTE)
  return {
    store,
    records,
    agent,
    scheduler,
    task,
    id,
    // Plays all timers due up to and including this minute, then leaves the clock exactly there.
    // Fractions work: 12.49 stops just before a deadline at 12.5.
    async until(minute: number) {
      const end = START + minute * MINUTE
      // Settling comes before every look at the timer, because a finished run sets a new timer
      // from a promise callback. The slot isn't emptied here: the loop ends because each tick
      // replaces its timer with a later one.
      for (await settle(); timer && timer.at <= end; await settle()) {
        // After a sleep the timer's time has already passed. The clock must not go back to it, or
        // the scheduler wouldn't notice that it woke late.
        now = Math.max(now, timer.at)
        timer.act()
      }
      now = end
    },
    /** Lets the machine sleep, during which timers stand still. */
    sleepUntil(minute: number) {
      // The timer keeps its old time, so it fires late at the next `until`, and the scheduler sees
      // the gap as sleep.
      now = START + minute * MINUTE
    },
    /** Changes the clock. Timers aren't affected. */
    setClock(minute: number) {
      // The timer moves by the same amount as the clock, so its remaining delay stays the same.
      // With the clock at 100010 and a timer at 100011, setting the clock to 3 puts the timer at
      // 4.
      const leap = START + minute * MINUTE - now
      now += leap
      if (timer) timer.at += leap
    },
    /** Kills the host now, and starts it again at this minute. */
    restartAt(minute: number) {
      // The old host isn't closed, as closing would stop its runs in an orderly way. It just loses
      // its timer, and the agents it started stay unanswered.
      now = START + minute * MINUTE
      startHost()
    },
    // `runsOf` gives the newest run first. Reversed, the list reads in order of start time, which
    // after a clock change isn't the order of creation.
    runs: () =>
      records
        .runsOf(id)
        .reverse()
        .map(({ startedAt, status, result }) =>
          `${minuteOf(startedAt)} ${status} ${result?.stopReason ?? ''}`.trim(),
        ),
    next() {
      const { enabled, nextRunAt } = records.schedule(id)!
      return enabled && nextRunAt ? minuteOf(nextRunAt) : 'paused'
    },
  }
}

// The update at minute 14 must leave the next run at 20. Computing it again from the time of
// saving would give 24.
it('saving a schedule does not move its next run', async () => {
  const { until, runs, scheduler, id, task } = setUp()
  await until(14)
  scheduler.update(id, { ...task, name: 'Renamed' })
  await until(29.99)
  expect(runs()).toEqual(['10 succeeded', '20 succeeded'])
})

// At minute 45 the latest missed time, 40, is five minutes old and too late for `skip`. At 41 it
// is one minute old, so it still runs, and the times before it share a single skipped record. At
// 11 and 15 only one time was missed, so nothing earlier is left to record as skipped.
it.each([
  ['skip', 45, ['45 skipped misfire-policy']],
  ['skip', 41, ['41 skipped misfire-policy', '41 succeeded']],
  ['skip', 11, ['11 succeeded']],
  ['coalesce', 45, ['45 succeeded']],
  ['run-latest', 45, ['45 skipped misfire-policy', '45 succeeded']],
  ['run-latest', 15, ['15 succeeded']],
] as const)(
  'with the misfire policy %s and the host off until minute %i, a schedule for every 10 minutes records %j',
  async (misfirePolicy, minute, expected) => {
    const { until, restartAt, runs, next } = setUp({ misfirePolicy })
    restartAt(minute)
    await until(minute + 1)
    expect(runs()).toEqual(expected)
    // The interval stays on its grid instead of restarting from the late run: 45 gives 50, and 11
    // gives 20.
    expect(next()).toBe(Math.ceil(minute / 10) * 10)
  },
)

// The first run works from 10 to 35, so the times 20 and 30 pass meanwhile. `skip` records each as
// it passes, while the other policies wait and start one run as soon as the first ends.
it.each([
  ['skip', ['10 succeeded', '20 skipped misfire-policy', '30 skipped misfire-policy']],
  ['coalesce', ['10 succeeded', '35 running']],
  ['run-latest', ['10 succeeded', '35 skipped misfire-policy', '35 running']],
] as const)('with the misfire policy %s, runs never overlap', async (misfirePolicy, expected) => {
  const { agent, until, runs, next, scheduler, records, id } = setUp({ misfirePolicy })
  agent.answer = undefined
  await until(35)
  expect(records.schedule(id)?.lastStatus).toBe('running')
  expect(() => scheduler.runNow(id)).toThrow('already running')
  agent.finish(DONE)
  await until(36)
  expect(runs()).toEqual(expected)
  expect(next()).toBe(40)
})

// The delay doubles from 60 seconds and is capped at 180: 1, 2, then 3 minutes instead of 4. Four
// attempts therefore start at 10, 11, 13 and 16.
describe('a failed run', () => {
  const retryPolicy = {
    kind: 'exponential',
    maxAttempts: 4,
    initialDelaySeconds: 60,
    maxDelaySeconds: 180,
  } as const

  it('is retried after growing delays, even across a restart, and finally pauses its schedule', async () => {
    const { agent, until, restartAt, runs, next, records, id } = setUp({ retryPolicy })
    agent.answer = BROKEN
    await until(12)
    // The reason `retry-pending` belongs to the latest attempt while it waits. It disappears once
    // the next attempt starts, as the first entry shows.
    expect(runs()).toEqual(['10 failed', '11 failed retry-pending'])
    restartAt(12)
    await until(60)
    expect(runs()).toEqual(['10 failed', '11 failed', '13 failed', '16 failed'])
    // A retry raises the attempt but keeps the iteration, so four attempts still count as one
    // iteration.
    expect(records.runsOf(id)[0]).toMatchObject({ attempt: 4, iteration: 1 })
    expect(next()).toBe('paused')
  })

  // The run is still working when the schedule is paused, so `update` finds no retry to cancel.
  // The decision falls when the run ends, from the schedule as stored by then.
  it('is not retried if its schedule was paused while it ran', async () => {
    const { agent, until, runs, scheduler, id, task } = setUp({ retryPolicy })
    agent.answer = undefined
    await until(10)
    scheduler.update(id, { ...task, enabled: false })
    agent.finish(BROKEN)
    await until(19)
    expect(runs()).toEqual(['10 failed'])
  })

  it('is not retried if its schedule was deleted', async () => {
    const { agent, until, runs, records, id } = setUp({ retryPolicy })
    agent.answer = BROKEN
    await until(10)
    // Deletes the record directly rather than through `scheduler.remove`, which would cancel the
    // retry at once. Here the retry comes due at 11 and finds its schedule gone.
    records.removeSchedule(id)
    await until(12)
    expect(runs()).toEqual(['10 failed retry-cancelled'])
  })

  it.each(['cancelling', 'pausing'])('is not retried after %s', async (way) => {
    const { agent, until, runs, records, scheduler, id, task } = setUp({ retryPolicy })
    agent.answer = BROKEN
    await until(10)
    if (way === 'pausing') scheduler.update(id, { ...task, enabled: false })
    else await scheduler.cancelRun(records.runsOf(id)[0]!.id)
    await until(19)
    expect(runs()).toEqual(['10 failed retry-cancelled'])
  })
})

// The limit of 150 seconds puts the deadline of the run from minute 10 at 12.5, and a deadline
// that is exactly reached counts as passed.
it('stops a run at its time limit, and continues a schedule that ignores errors', async () => {
  const { agent, until, runs, next } = setUp({ maxRuntimeSeconds: 150, stopOnError: false })
  agent.answer = undefined
  await until(12.49)
  expect(runs()).toEqual(['10 running'])
  await until(12.5)
  expect(runs()).toEqual(['10 failed time-limit'])
  expect(next()).toBe(20)
})

// The run starts at 10 with its deadline at 15. The timer set for 13 is noticed at 400, 387
// minutes late, so the deadline moves to 402: still running at 401, stopped by 404.
it("does not count the machine's sleep towards the time limit of a run", async () => {
  const { agent, until, sleepUntil, runs, scheduler, id, task } = setUp({ maxRuntimeSeconds: 300 })
  agent.answer = undefined
  await until(12)
  sleepUntil(400)
  // Saving sets a new timer too, so the lost time must be credited before the old wake-up time is
  // overwritten.
  scheduler.update(id, task)
  await until(401)
  expect(runs()[0]).toBe('10 running')
  await until(404)
  expect(runs()[0]).toBe('10 failed time-limit')
})

describe('after the clock was months ahead and is set back', () => {
  const [AHEAD, RIGHT] = [100_005, 3]

  // The failed run starts at 100010 and plans its retry for 100020. Once the clock is back at 3,
  // the tick at 4 sees a start time far in the future, so it retries at once and plans the next
  // run ten minutes later, at 14.
  it('a schedule runs at its next time, and a failed run is retried', async () => {
    const { agent, until, setClock, runs, next } = setUp({
      retryPolicy: { kind: 'fixed', maxAttempts: 2, delaySeconds: 600 },
    })
    agent.answer = BROKEN
    setClock(AHEAD)
    await until(AHEAD + 5)
    setClock(RIGHT)
    agent.answer = DONE
    await until(RIGHT + 1)
    expect([runs()[0], next()]).toEqual(['4 succeeded', 14])
  })

  // The deadline is 100015 and the next wake-up 100013 when the clock goes back. The tick at 4 is
  // 100009 minutes early, which moves the deadline to 6, between the two checks at 5 and 7.
  it('a run still has its time limit', async () => {
    const { agent, until, setClock, runs } = setUp({ maxRuntimeSeconds: 300 })
    agent.answer = undefined
    setClock(AHEAD)
    await until(AHEAD + 7)
    setClock(RIGHT)
    await until(RIGHT + 2)
    expect(runs().at(-1)).toBe('100010 running')
    await until(RIGHT + 4)
    expect(runs().at(-1)).toBe('100010 failed time-limit')
  })
})

// The times 10 to 50 give five skipped runs in the inbox, but just one of them is unread.
it('reports only once that a thread is busy, however many runs are skipped', async () => {
  const { agent, until, records } = setUp()
  agent.answer = { status: 'skipped', stopReason: 'target-busy' }
  await until(55)
  expect([records.inbox({ filter: 'all' }).length, records.unreadCount()]).toEqual([5, 1])
})

it('marks a run as succeeded once the user has answered and the agent has finished', async () => {
  const { agent, records, id, until, runs } = setUp()
  const told = () => [runs().at(-1), records.schedule(id)?.lastStatus]
  agent.answer = { status: 'interrupted', stopReason: 'reply-required' }
  await until(11)
  expect(told()).toEqual(['10 interrupted reply-required', 'interrupted'])
  // A follow-up that ends as interrupted changes nothing, so the run can still be completed by a
  // later one.
  agent.goOn({ status: 'interrupted' })
  expect(told()).toEqual(['10 interrupted reply-required', 'interrupted'])
  agent.goOn(DONE)
  expect(told()).toEqual(['10 succeeded', 'succeeded'])

  await until(21)
  // Kept before the run at 30 replaces it. Completing the run from 20 late must correct that run
  // alone, and not overwrite the schedule's last status, which belongs to the newer run.
  const { goOn } = agent
  await until(31)
  goOn(DONE)
  expect(runs().slice(1)).toEqual(['20 succeeded', '30 interrupted reply-required'])
  expect(records.schedule(id)?.lastStatus).toBe('interrupted')
})

// The agent is prompted at 10 but the run counts as skipped, so the two counted runs are those at
// 20 and 30: three prompts in all. Enabling the schedule again resets its used-up count and allows
// two more.
it('pauses a schedule after its maximum number of runs, not counting skipped ones', async () => {
  const { agent, until, next, scheduler, id, task } = setUp({ maxIterations: 2 })
  agent.answer = { status: 'skipped', stopReason: 'target-busy' }
  await until(10)
  agent.answer = DONE
  await until(100)
  expect([agent.prompts, next()]).toEqual([3, 'paused'])
  scheduler.update(id, task)
  await until(200)
  expect([agent.prompts, next()]).toEqual([5, 'paused'])
})

const atLimit = () => {
  throw new Error(LIMIT)
}

const notJudged = () => JSON.parse('') as never
/**
 * The first call throws and later calls give a clear "not met", so this shows that a failed
 * judgement is tried again. The failure is used up by one test case.
 */
const judgedAtLast = vi.fn((): Judgement => ({ met: false, reason: '', confidence: 1 }))
judgedAtLast.mockImplementationOnce(notJudged)

// The threshold of 0.8 is inclusive: a confidence of 0.8 pauses the schedule, 0.79 doesn't. A
// judgement that keeps failing pauses it too, unless the usage limit is the cause, since that says
// nothing about the task.
it.each([
  [
    'pauses when its stop condition is met',
    () => ({ met: true, reason: '', confidence: 0.8 }),
    '10 succeeded completion-condition',
    'paused',
  ],
  [
    'continues when the agent is not sure enough that its stop condition is met',
    () => ({ met: true, reason: '', confidence: 0.79 }),
    '10 succeeded',
    20,
  ],
  [
    'continues when its stop condition is not met',
    () => ({ met: false, reason: '', confidence: 1 }),
    '10 succeeded',
    20,
  ],
  ['judges its stop condition again after a failed attempt', judgedAtLast, '10 succeeded', 20],
  [
    'pauses when its stop condition can never be judged',
    notJudged,
    '10 succeeded completion-evaluation-error',
    'paused',
  ],
  [
    'continues when the usage limit keeps it from judging its stop condition',
    atLimit,
    '10 succeeded completion-evaluation-error',
    20,
  ],
])('a schedule %s', async (_name, judge, run, then) => {
  const { agent, until, runs, next } = setUp({
    mode: { kind: 'heartbeat', targetThreadId: 'thread' },
    completionPolicy: { kind: 'ai-evaluated', stopWhen: 'Green', confidenceThreshold: 0.8 },
  })
  agent.judge = judge
  await until(11)
  expect([runs(), next()]).toEqual([[run], then])
})

// What happens after a kill depends on the stored phase. A run whose prompt was never delivered
// can be repeated without doing work twice, if it isn't too late. Once prompted, it may have done
// part of its work, so it ends as interrupted.
it.each([
  ['repeats a run if the host was killed before the agent received the prompt', true, 11, '10 succeeded', 1],
  [
    'skips a run that the agent never received if the host restarts too late after it was killed',
    true,
    15,
    '10 skipped misfire-policy',
    0,
  ],
  [
    'ends a run as interrupted if the host was killed while the agent was working',
    false,
    11,
    '10 interrupted host-shutdown',
    1,
  ],
])('%s', async (_name, isStuck, backAt, run, prompts) => {
  const { agent, until, restartAt, runs, next } = setUp()
  Object.assign(agent, { isStuck, answer: undefined })
  await until(10)
  // Changed before the restart, so it applies to the new host's agent. The work that the old host
  // started has already read the old values and stays unfinished.
  Object.assign(agent, { isStuck: false, answer: DONE })
  restartAt(backAt)
  await until(19)
  expect([runs(), agent.prompts, next()]).toEqual([[run], prompts, 20])
})

// The new run and the schedule's next time are one transaction, so the failed insert also rolls
// back the time, which stays at 10. The scheduler tries again every five seconds, and the attempt
// at 10 minutes and 55 seconds succeeds, shown as 11.
it('delays a run while it cannot be stored', async () => {
  const { store, until, runs, next } = setUp()
  store
    .prepare("CREATE TRIGGER full BEFORE INSERT ON schedule_runs BEGIN SELECT raise(ABORT, 'full'); END")
    .run()
  await until(10.9)
  expect([runs(), next()]).toEqual([[], 10])
  store.prepare('DROP TRIGGER full').run()
  await until(12)
  expect(runs()).toEqual(['11 succeeded'])
})

it('stops the run of a deleted schedule and keeps its result', async () => {
  const { agent, until, runs, scheduler, id } = setUp()
  agent.answer = undefined
  await until(11)
  await scheduler.remove(id)
  await until(30)
  expect(runs()).toEqual(['10 cancelled'])
})

// The runs start at 10, 20, 30, 40 and 50, and the one from 40 is archived. That removes it from
// the unread list and the unread count, but a search in the archive still finds it.
it('pages, filters and searches the inbox', async () => {
  const { agent, until, records, id } = setUp()
  await until(40)
  agent.answer = { status: 'succeeded', summary: 'Über 100%' }
  await until(50)
  const [newest, second, third, ...rest] = records.runsOf(id)
  records.saveRun({ ...second!, result: { ...second!.result!, archivedAt: 'now' } })
  // The cursor joins start time and id of the last run already shown, and the next page begins
  // after it.
  const cursor = `${third!.startedAt}|${third!.id}`
  expect(records.inbox({ filter: 'unread', limit: 2 })).toEqual([newest, third])
  expect(records.inbox({ filter: 'all', cursor })).toEqual(rest)
  // Case is ignored beyond ASCII, as `ü` finds `Ü`, and the percent sign is matched literally
  // rather than as a wildcard.
  expect(records.inbox({ filter: 'all', search: 'über 100%' })).toEqual([newest])
  expect(records.inbox({ filter: 'archived', search: 'CHECK' })).toMatchObject([{ id: second!.id }])
  expect(records.unreadCount()).toBe(4)
})

it('keeps the newest ten thousand runs of a schedule', async () => {
  const { store, until, records, id } = setUp()
  // The inserted runs start one second apart and long before `START`, so they are the first to go.
  // With the runs from 10 and 20 there are 10,002, and the oldest two are dropped.
  const insert = `
    WITH RECURSIVE run (number) AS (SELECT 1 UNION ALL SELECT number + 1 FROM run WHERE number < 10000)
    INSERT INTO schedule_runs (id, search_text, record) SELECT ? || number, '', json_object(
      'scheduleId', ?, 'startedAt', strftime('%Y-%m-%dT%H:%M:%fZ', 1500000000 + number, 'unixepoch')) FROM run`
  store.prepare(insert).run('old', id)
  store.prepare(insert).run('other', 'other')
  await until(20)
  // Asks for more than may be kept, so that the length shows what is stored and not the limit of
  // the query.
  const all = records.runsOf(id, 20_000)
  expect(all).toHaveLength(10_000)
  expect(all.filter(({ status }) => status === 'succeeded')).toHaveLength(2)
  expect(records.runsOf('other', 20_000)).toHaveLength(10_000)
})

it('retries while an agent is unavailable, and pauses the schedule only when the task itself fails', async () => {
  const { until, runs, next, agent } = setUp({ misfirePolicy: 'coalesce' })
  agent.answer = { ...BROKEN, stopReason: 'agent-unavailable' }
  await until(12)
  expect(runs()).toEqual(['10 failed agent-unavailable', '11 failed retry-pending'])
  // Only the second attempt's thread is hidden. The first one's stays in the list until the work is done, and
  // shows the failure.
  expect([...agent.putAway]).toEqual([2])
  agent.answer = DONE
  await until(17)
  expect(runs().at(-1)).toBe('16 succeeded')
  expect([...agent.putAway]).toEqual([2, 1])
  // A used-up plan isn't the task's fault, so the schedule goes on to 30. The plain failure there
  // pauses it.
  agent.answer = { ...BROKEN, error: LIMIT }
  await until(21)
  expect(next()).toBe(30)
  agent.answer = BROKEN
  await until(31)
  expect(next()).toBe('paused')
})

// At 10 the first attempt has failed, and at 12 the second as well, which is already hidden by
// then. The manual run replaces the pending retry, and its success hides the first attempt's
// thread.
it.each([
  ['first', 10, [1]],
  ['second', 12, [2, 1]],
])(
  'hides the threads of failed attempts if a manual run after the %s attempt succeeds',
  async (_name, minute, putAway) => {
    const { until, runs, agent, scheduler, id } = setUp()
    agent.answer = { ...BROKEN, stopReason: 'agent-unavailable' }
    await until(minute)
    agent.answer = DONE
    scheduler.runNow(id)
    await until(minute)
    expect(runs().at(-1)).toBe(`${minute} succeeded`)
    expect([...agent.putAway]).toEqual(putAway)
  },
)

it('keeps retrying until the usage limit of a plan is reset', async () => {
  // With `skip`, the times that pass during these long retries would each add a skipped run.
  // `coalesce` lets them wait, so the attempts stay the newest records.
  const { until, runs, agent, records, id } = setUp({ misfirePolicy: 'coalesce' })
  agent.answer = { ...BROKEN, error: LIMIT, stopReason: 'agent-unavailable' }
  await until(310)
  expect(records.runsOf(id)[0]).toMatchObject({ attempt: 8, iteration: 1 })
  // Only the last attempt is unread.
  expect(records.unreadCount()).toBe(1)
  agent.answer = DONE
  await until(331)
  expect(runs()).toContain('331 succeeded')
})

it("keeps only the last attempt's thread visible if no agent was available for any retry", async () => {
  const { until, runs, agent } = setUp({ misfirePolicy: 'coalesce' })
  agent.answer = { ...BROKEN, stopReason: 'agent-unavailable' }
  await until(335)
  expect(runs()).toContain('331 failed agent-unavailable')
  // A set keeps the order of first insertion: attempts 2 to 8 are hidden one after another, and
  // the first one last.
  expect([...agent.putAway]).toEqual([2, 3, 4, 5, 6, 7, 8, 1])
})

// Attempts at 10 and 11 find no agent and don't use up the two allowed by the policy. The failure
// at 16 is the task's first, so it is retried 60 seconds later, at 17.
it('does not count attempts without an available agent as retries of the task', async () => {
  const retryPolicy = { kind: 'fixed', maxAttempts: 2, delaySeconds: 60 } as const
  const { until, runs, agent } = setUp({ misfirePolicy: 'coalesce', retryPolicy })
  agent.answer = { ...BROKEN, stopReason: 'agent-unavailable' }
  await until(12)
  agent.answer = BROKEN
  await until(16)
  agent.answer = DONE
  await until(17)
  expect(runs().slice(-2)).toEqual(['16 failed', '17 succeeded'])
})

// No agent is available until after 332, and none of those runs uses up the single iteration. The
// first success does, and pauses the schedule.
it('does not count runs without an available agent as iterations', async () => {
  const { until, runs, next, agent } = setUp({ misfirePolicy: 'coalesce', maxIterations: 1 })
  agent.answer = { ...BROKEN, stopReason: 'agent-unavailable' }
  await until(332)
  agent.answer = DONE
  await until(360)
  expect([runs().filter((run) => run.endsWith('succeeded')).length, next()]).toEqual([1, 'paused'])
})
