import * as z from 'zod'
import type { ActionsRun } from '../../contracts/records/git/actionsRun.ts'
import type { PrCheck, PrSource } from '../../contracts/records/git/pullRequest.ts'
import { readStoredJson, writeStoredJson } from '../../contracts/settings/storedValues.ts'
import { classifyCiCheck, summarizeCiChecks } from '../../state/git/pullRequests/ciChecks.ts'

/*
 * How long checks took before, by repository, to estimate how long the next ones take. All lists are short,
 * and their oldest entries are dropped first.
 */

const STORAGE_KEY = 'quorvane-pr-check-durations-v1'
const MAX = {
  buckets: 20,
  checks: 120,
  suites: 20,
  samples: 8,
  runs: 60,
  seen: 2000,
  durationMs: 6 * 3_600_000,
}

/**
 * The key for the time that all checks took together, and for workflow runs without a name. Other runs are
 * stored under the name of their workflow.
 */
export const ALL_CHECKS = '__all__'

type Durations = Record<string, number[]>
export type PrCheckHistoryBucket = { checks: Durations; suites: Durations; updatedAt: number }
export type PrCheckDurationHistory = {
  version: 1
  buckets: Record<string, PrCheckHistoryBucket>
  /** Workflow runs whose durations were already added. */
  recordedRunIds: number[]
}

/** Reads own properties only, because a check may be called "constructor". */
export const durationsOf = (lists: Durations, name: string): readonly number[] =>
  Object.hasOwn(lists, name) ? lists[name]! : []

/** Rejects durations of checks that hung or waited for somebody. */
export const isDuration = (value: unknown): value is number =>
  typeof value === 'number' && value > 0 && value <= MAX.durationMs

const list = z.array(z.unknown()).catch([])
const DurationsSchema = z
  .record(
    z.string(),
    list.transform((values) => values.filter(isDuration).slice(-MAX.samples)),
  )
  .catch({})
  .transform((lists) => Object.fromEntries(Object.entries(lists).filter(([, values]) => values.length > 0)))
const BucketSchema = z.object({
  checks: DurationsSchema,
  suites: DurationsSchema,
  updatedAt: z.number().catch(() => Date.now()),
})
const HistorySchema = z.object({
  version: z.literal(1),
  buckets: z
    .record(z.string(), BucketSchema.optional().catch(undefined))
    .catch({})
    .transform((buckets) =>
      Object.fromEntries(Object.entries(buckets).flatMap(([key, bucket]) => (bucket ? [[key, bucket]] : []))),
    ),
  recordedRunIds: list.transform((ids) =>
    ids.filter((id): id is number => Number.isSafeInteger(id) && Number(id) > 0).slice(-MAX.runs),
  ),
})

let history: PrCheckDurationHistory | undefined
/** Whether a newer version of the app has stored a format that this one must not overwrite. */
let isForeign = false
const seen = new Set<string>()

export function loadPrCheckHistory(): PrCheckDurationHistory {
  if (history) return history
  const stored = readStoredJson(STORAGE_KEY)
  isForeign = z.object({ version: z.number().gt(1) }).safeParse(stored).success
  history = HistorySchema.safeParse(stored).data ?? { version: 1, buckets: {}, recordedRunIds: [] }
  return history
}

export const prCheckHistoryKey = (source: PrSource | undefined, projectId: string): string =>
  source?.account
    ? `forge:${source.account.forge}:${source.account.host.toLowerCase()}:${source.repository.toLowerCase()}`
    : `project:${projectId}`

/**
 * Records how long the finished checks took. Once all have passed, also records how long they took together.
 */
export function recordPrCheckDurations(key: string, checks: readonly PrCheck[]): boolean {
  if (checks.length === 0) return false
  const { active, failed, passed } = summarizeCiChecks(checks)
  const isWhole = active === 0 && failed === 0 && passed > 0
  const spans = new Map<string, Span>()
  const samples: Sample[] = []
  for (const check of checks) {
    const span = spanOf(check)
    if (!span || classifyCiCheck(check).status === 'skipped' || isCiCheckActive(check)) continue
    samples.push({ kind: 'checks', name: check.name, span })
    if (isWhole) widen(spans, ALL_CHECKS, span)
    if (isWhole && check.workflowName) widen(spans, check.workflowName, span)
  }
  for (const [name, span] of spans) samples.push({ kind: 'suites', name, span })
  const isNew = samples.filter(({ kind, name, span }) =>
    isFirstSight(JSON.stringify([key, kind, name, span])),
  )
  return addSamples(key, isNew)
}

/** Records how long a workflow run and its jobs took. Each run is recorded once. */
export function recordWorkflowRunDurations(key: string, run: ActionsRun): boolean {
  const { recordedRunIds } = loadPrCheckHistory()
  if (run.status.toLowerCase() !== 'completed' || recordedRunIds.includes(run.id)) return false
  const samples: Sample[] = run.jobs.flatMap((job) => {
    const span = job.conclusion.toUpperCase() === 'SKIPPED' ? undefined : spanOf(job)
    return span ? { kind: 'checks', name: job.name, span } : []
  })
  const spans = new Map<string, Span>()
  for (const { span } of samples) widen(spans, '', span)
  const whole = spans.get('') ?? spanOf({ startedAt: run.startedAt, completedAt: run.updatedAt })
  if (whole && run.conclusion.toLowerCase() === 'success') {
    samples.push({ kind: 'suites', name: run.workflowName || ALL_CHECKS, span: whole })
  }
  recordedRunIds.push(run.id)
  recordedRunIds.splice(0, recordedRunIds.length - MAX.runs)
  const isAdded = addSamples(key, samples)
  if (!isAdded) save()
  return isAdded
}

export const isCiCheckActive = (check: PrCheck): boolean => classifyCiCheck(check).tone === 'warning'

type Span = [start: number, end: number]
type Sample = { kind: 'checks' | 'suites'; name: string; span: Span }

function spanOf(times: {
  startedAt?: string | undefined
  completedAt?: string | undefined
}): Span | undefined {
  const [start, end] = [times.startedAt, times.completedAt].map((time) => Date.parse(time ?? '')) as Span
  return start > 0 && end > start ? [start, end] : undefined
}

function widen(spans: Map<string, Span>, name: string, [start, end]: Span): void {
  const held = spans.get(name) ?? [start, end]
  spans.set(name, [Math.min(held[0], start), Math.max(held[1], end)])
}

/**
 * Whether this duration hasn't been recorded since the page was loaded. Every poll returns the same checks
 * again.
 */
function isFirstSight(sample: string): boolean {
  if (seen.has(sample)) return false
  if (seen.size >= MAX.seen) seen.clear()
  seen.add(sample)
  return true
}

function addSamples(key: string, samples: readonly Sample[]): boolean {
  const fitting = samples.filter(({ span: [start, end] }) => isDuration(end - start))
  if (fitting.length === 0) return false
  const bucket = bucketFor(key)
  for (const { kind, name, span } of fitting) {
    bucket[kind][name] = [...durationsOf(bucket[kind], name), span[1] - span[0]].slice(-MAX.samples)
  }
  for (const kind of ['checks', 'suites'] as const) {
    bucket[kind] = Object.fromEntries(Object.entries(bucket[kind]).slice(-MAX[kind]))
  }
  bucket.updatedAt = Date.now()
  save()
  return true
}

function bucketFor(key: string): PrCheckHistoryBucket {
  const { buckets } = loadPrCheckHistory()
  const held = buckets[key]
  if (held) return held
  const byAge = Object.keys(buckets).toSorted((a, b) => buckets[a]!.updatedAt - buckets[b]!.updatedAt)
  for (const old of byAge.slice(0, Math.max(0, byAge.length - MAX.buckets + 1))) delete buckets[old]
  return (buckets[key] = { checks: {}, suites: {}, updatedAt: Date.now() })
}

function save(): void {
  if (!isForeign) writeStoredJson(STORAGE_KEY, history)
}
