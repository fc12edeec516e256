import { open, readdir } from 'node:fs/promises'
import { join } from 'node:path'
import * as z from 'zod'
import type { UsageWindow } from '../../../renderer/contracts/records/usage/usageSnapshot.ts'
import { readHostValue, writeHostValue } from '../../store/hostValues.ts'
import type { Store } from '../../store/openStore.ts'
import type { AgentDefinition } from '../agentTable.ts'
import { codexHome } from '../setup/codexHome.ts'

/* What an account's plan still allows, as agents tell it. Nothing is asked of their makers, and nothing is guessed. */

const NAME = 'planLimits'
const DAY_MS = 86_400_000
const TAIL_BYTES = 65_536

type Limits = Record<string, readonly UsageWindow[] | undefined>

const readAll = (store: Store) => readHostValue<Limits>(store, NAME) ?? {}

/** A window that has begun anew since says nothing of the present one. */
export const readPlanLimits = (store: Store, provider: string, now = Date.now()): UsageWindow[] =>
  (readAll(store)[provider] ?? []).filter(({ resetsAt = now + 1 }) => resetsAt > now)

export function savePlanLimits(store: Store, provider: string, windows: readonly UsageWindow[]): void {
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

/** From the protocol's account quota. A pool beside the plan's own is that of one model. */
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
  payload: z.object({
    rate_limits: z.object({ primary: CodexWindowSchema, secondary: CodexWindowSchema }),
  }),
})

/** Codex keeps the limits to itself, but writes them into the record of each session. */
export async function readCodexLimits(
  definition: AgentDefinition,
  sessionId: string,
): Promise<UsageWindow[]> {
  const file = await findCodexRecord(definition, sessionId)
  const line = file && (await readTail(file)).split('\n').findLast((text) => text.includes('"rate_limits":{'))
  const limits = line ? CodexLineSchema.safeParse(JSON.parse(line)).data?.payload.rate_limits : undefined
  return [limits?.primary, limits?.secondary].flatMap((window): UsageWindow | [] => {
    if (!window) return []
    const { used_percent: usedPercent, window_minutes: minutes, resets_at: resetsAt } = window
    const [id, label] =
      minutes === 300
        ? ['session-5h', 'Session (5h)']
        : minutes === 10_080
          ? ['weekly', 'Weekly']
          : [`codex:${minutes}m`, `${minutes} min`]
    return {
      id,
      label,
      usedPercent: Math.min(usedPercent, 100),
      ...(resetsAt && { resetsAt: resetsAt * 1000 }),
    }
  })
}

/** In a folder for the day on which the session began, which its id tells. */
async function findCodexRecord(definition: AgentDefinition, sessionId: string): Promise<string | undefined> {
  const root = codexHome(definition)
  const begunAt = Number.parseInt(sessionId.replaceAll('-', '').slice(0, 12), 16)
  // Whichever zone the day was told in.
  for (const shift of [0, -DAY_MS, DAY_MS]) {
    const day = new Date(begunAt + shift)
    if (Number.isNaN(day.getTime())) return undefined
    const folder = join(root, 'sessions', ...day.toISOString().slice(0, 10).split('-'))
    const name = (await readdir(folder).catch(() => [])).find((each) => each.endsWith(`${sessionId}.jsonl`))
    if (name) return join(folder, name)
  }
  return undefined
}

async function readTail(path: string): Promise<string> {
  const file = await open(path)
  try {
    const { size } = await file.stat()
    const start = Math.max(size - TAIL_BYTES, 0)
    const { buffer, bytesRead } = await file.read(Buffer.alloc(TAIL_BYTES), 0, TAIL_BYTES, start)
    return buffer.toString('utf8', 0, bytesRead)
  } finally {
    await file.close()
  }
}
