import * as z from 'zod'
import { isSameData } from '../../../renderer/contracts/helpers/isSameData.ts'
import type { UsageWindow } from '../../../renderer/contracts/records/usage/usageSnapshot.ts'
import { readHostValue, writeHostValue } from '../../store/hostValues.ts'
import type { Store } from '../../store/openStore.ts'
import type { AgentDefinition } from '../agentTable.ts'
import { readEndOfCodexRecord } from '../own/codexRecord.ts'

/*
 * The limits of an account's plan, as agents report them. The host never asks
 * the agents' makers, and never guesses.
 */

const NAME = 'planLimits'

type Limits = Record<string, readonly UsageWindow[] | undefined>
/** The store's key for the time when each provider's limits were last reported. */
const TIMES = 'planLimitTimes'

const readAll = (store: Store) => readHostValue<Limits>(store, NAME) ?? {}
const readTimes = (store: Store) => readHostValue<Record<string, number>>(store, TIMES) ?? {}

/** Returns the known usage limits, without those that have been reset since they were reported. */
export const readPlanLimits = (store: Store, provider: string, now = Date.now()): UsageWindow[] =>
  (readAll(store)[provider] ?? []).filter(({ resetsAt = now + 1 }) => resetsAt > now)

/** Returns the providers with a usage limit that was reset after `since`. */
export const providersWithReset = (store: Store, since: number, now: number): string[] =>
  Object.entries(readAll(store)).flatMap(([provider, windows = []]) =>
    windows.some(({ resetsAt = 0 }) => resetsAt > since && resetsAt <= now) ? provider : [],
  )

/**
 * Returns when the limits were reported. Users rely on the limits before long work, so they must see how old
 * these are: they may have used the account elsewhere since then.
 */
export const planLimitsToldAt = (store: Store, provider: string): number | undefined =>
  readTimes(store)[provider]

const WHOLE_PLAN = ['session-5h', 'weekly', 'monthly']
/**
 * Matches the errors that mean that the account's plan is used up. Not all agents report the plan's limits,
 * and some only do so after the refused turn.
 */
const REFUSAL =
  /\b(usage|session|weekly|plan|rate)[ -]limit|\bhit your (\w+ )?limit|\bquota exceeded|\bout of (extra )?usage/i

/**
 * Whether the error means that the account has reached a limit of its plan. The user then only has to wait
 * until the limit is reset.
 */
export const isPlanUsedUp = (store: Store, provider: string, error: string): boolean =>
  REFUSAL.test(error) ||
  readPlanLimits(store, provider).some(
    ({ id, usedPercent, resetsAt }) =>
      WHOLE_PLAN.includes(id) && usedPercent >= 100 && resetsAt !== undefined,
  )

export function savePlanLimits(store: Store, provider: string, windows: readonly UsageWindow[]): void {
  writeHostValue(store, TIMES, { ...readTimes(store), [provider]: Date.now() })
  if (!isSameData(readAll(store)[provider], windows))
    writeHostValue(store, NAME, { ...readAll(store), [provider]: windows })
}

const QuotaSchema = z.object({
  pools: z.array(
    z.object({
      poolId: z.string(),
      label: z.string(),
      meters: z
        .array(
          z.object({
            meterId: z.string(),
            label: z.string(),
            usedPercent: z.number().optional(),
            resetsAt: z.string().optional(),
            used: z.number().optional(),
            limit: z.number().optional(),
            unit: z.string().optional(),
          }),
        )
        .default([]),
    }),
  ),
})

const KNOWN_METERS: Record<string, string> = {
  five_hour: 'session-5h',
  seven_day: 'weekly',
  monthly_cap: 'extra-usage',
}

/**
 * Converts the account's quota from the protocol. Besides the limits of the whole plan, it may have limits
 * for single models.
 */
export function windowsOfQuota(quota: unknown): UsageWindow[] {
  const pools = QuotaSchema.safeParse(quota).data?.pools ?? []
  return pools.flatMap(({ poolId, label: pool, meters }) =>
    meters.flatMap(({ meterId, label, usedPercent, resetsAt, used, limit, unit }): UsageWindow | [] => {
      if (usedPercent === undefined) return []
      const model = /^seven_day_(\w+)$/.exec(poolId)?.[1]
      return {
        id: model ? `weekly-${model}` : (KNOWN_METERS[meterId] ?? `${poolId}:${meterId}`),
        label: model ? pool : label,
        usedPercent: Math.min(Math.max(usedPercent, 0), 100),
        ...(resetsAt && { resetsAt: Date.parse(resetsAt) }),
        ...(unit === 'USD' && { used, limit, unit: 'usd' as const, currency: unit }),
      }
    }),
  )
}

const CodexWindowSchema = z
  .object({ used_percent: z.number(), window_minutes: z.number(), resets_at: z.number().nullish() })
  .nullish()
const CodexLineSchema = z.object({
  timestamp: z.string(),
  payload: z.object({
    rate_limits: z.object({ primary: CodexWindowSchema, secondary: CodexWindowSchema }),
  }),
})

/**
 * Reads the plan's limits from the record of a Codex session, since Codex doesn't report them. Ignores limits
 * from before `since`, the start of the turn, because they may be days old. A turn that ends before the model
 * answers records no new ones.
 */
export async function readCodexLimits(
  definition: AgentDefinition,
  sessionId: string,
  since: number,
): Promise<UsageWindow[]> {
  const lines = await readEndOfCodexRecord(definition, sessionId)
  const line = lines.findLast((text) => text.includes('"rate_limits":{'))
  const told = line ? CodexLineSchema.safeParse(JSON.parse(line)).data : undefined
  const limits = told && Date.parse(told.timestamp) >= since ? told.payload.rate_limits : undefined
  return [limits?.primary, limits?.secondary].flatMap((window): UsageWindow | [] => {
    if (!window) return []
    const { used_percent: usedPercent, window_minutes: minutes, resets_at: resetsAt } = window
    return {
      ...nameCodexWindow(minutes),
      usedPercent: Math.min(usedPercent, 100),
      ...(resetsAt && { resetsAt: resetsAt * 1000 }),
    }
  })
}

/** Rounds the length of a limit's period to hours, because some versions of Codex report 299 minutes. */
function nameCodexWindow(minutes: number): Pick<UsageWindow, 'id' | 'label'> {
  const hours = Math.max(1, Math.round(minutes / 60))
  if (hours === 5) return { id: 'session-5h', label: 'Session (5h)' }
  if (hours === 7 * 24) return { id: 'weekly', label: 'Weekly' }
  if (hours >= 28 * 24 && hours <= 31 * 24) return { id: 'monthly', label: 'Monthly' }
  return hours % 24 === 0
    ? { id: `codex:${hours / 24}d`, label: `${hours / 24}d` }
    : { id: `codex:${hours}h`, label: `${hours}h` }
}
