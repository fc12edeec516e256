import { beforeEach, describe, expect, it, vi } from 'vitest'
import type { ActionsRun } from '../../contracts/records/git/actionsRun.ts'
import type { PrCheck } from '../../contracts/records/git/pullRequest.ts'
import { robustDurationMean } from './estimateChecks.ts'

const KEY = 'quorvane-pr-check-durations-v1'
const MINUTE = 60_000
const at = (minutes: number) => new Date(Date.UTC(2026, 0, 1) + minutes * MINUTE).toISOString()
const RUN_URL = 'https://github.com/team/shop/actions/runs/9'

const check = (
  name: string,
  start: number | undefined,
  end?: number,
  fields: Partial<PrCheck> = {},
): PrCheck => ({
  name,
  state: end === undefined ? 'IN_PROGRESS' : 'COMPLETED',
  conclusion: end === undefined ? '' : 'SUCCESS',
  url: '',
  workflowName: '',
  startedAt: start === undefined ? '' : at(start),
  completedAt: end === undefined ? '' : at(end),
  ...fields,
})

let stored: Map<string, string>
beforeEach(() => {
  stored = new Map()
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, text: string) => stored.set(key, text),
  })
  vi.resetModules()
})
const open = async () => ({
  ...(await import('./checkDurations.ts')),
  ...(await import('./estimateChecks.ts')),
})

it.each([
  [[100, 1000, 1100, 1200], 1100],
  [[10, 1000, 100_000], 33_670],
  [[500], 500],
])('the mean of %j without outliers is %s', (samples, mean) => {
  expect(robustDurationMean(samples)).toBe(mean)
})

it('finds no mean if every duration is impossible', () => {
  expect(robustDurationMean([0, 8 * 3_600_000])).toBeUndefined()
})

describe('estimates from earlier checks', () => {
  it('predict when running checks will finish, also after the page is reloaded', async () => {
    const page = await open()
    page.recordPrCheckDurations('shop', [check('unit', 0, 4), check('browser', 0, 10)])
    page.recordPrCheckDurations('shop', [check('unit', 0, 4), check('browser', 0, 10)])
    expect(page.loadPrCheckHistory().buckets.shop?.checks).toEqual({
      unit: [4 * MINUTE],
      browser: [10 * MINUTE],
    })

    vi.resetModules()
    const again = await open()
    const running = [check('unit', 60), check('browser', 61)]
    const estimate = again.estimatePrChecksCompletion('shop', running, [], Date.parse(at(65)))
    expect(estimate).toMatchObject({
      estimatedEndMs: Date.parse(at(71)),
      remainingMs: 6 * MINUTE,
      overdue: false,
    })
    expect(again.estimatePrChecksCompletion('shop', running, [], Date.parse(at(80)))?.overdue).toBe(true)
    expect(again.estimatePrChecksCompletion('shop', [check('unit', 0, 4)])).toBeNull()
  })

  it('work for checks with any name', async () => {
    const page = await open()
    const workflowName = 'toString'
    expect(page.estimatePrChecksCompletion('shop', [check('constructor', 0)])).toBeNull()
    page.recordPrCheckDurations('shop', [check('constructor', 0, 4, { workflowName })])
    const running = [check('constructor', 60, undefined, { workflowName })]
    const estimate = page.estimatePrChecksCompletion('shop', running, [], Date.parse(at(61)))
    expect(estimate?.remainingMs).toBe(3 * MINUTE)
  })

  it('use earlier runs of the workflow for a new check', async () => {
    const page = await open()
    const run = (id: number, status: string, start: number, end: number) =>
      ({
        id,
        workflowId: 1,
        workflowName: 'Tests',
        status,
        conclusion: 'success',
        event: 'push',
        startedAt: at(start),
        updatedAt: at(end),
      }) as ActionsRun
    const runs = [run(9, 'in_progress', 60, 61), run(8, 'completed', 0, 5), run(7, 'completed', 0, 7)]
    const checks = [check('new', undefined, undefined, { url: RUN_URL })]
    expect(page.estimatePrChecksCompletion('shop', checks, runs, Date.parse(at(62)))).toMatchObject({
      estimatedEndMs: Date.parse(at(66)),
      sampleCount: 2,
    })
  })

  it("don't overwrite data that a newer version of the app has stored", async () => {
    stored.set(KEY, '{"version":2,"more":true}')
    const page = await open()
    expect(page.recordPrCheckDurations('shop', [check('unit', 0, 4)])).toBe(true)
    expect(stored.get(KEY)).toBe('{"version":2,"more":true}')
  })
})
