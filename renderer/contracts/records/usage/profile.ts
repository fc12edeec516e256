/*
 * Declares the zod schemas for the requests and answers of the profile page, and infers the
 * exported types from them, so that a change to a schema also changes its type. Small schemas such
 * as a ranking entry or a heatmap cell are combined into periods and totals, and these into two
 * large records: the core statistics and the token statistics. Both records spread `statsOrigin`,
 * so they name their scope, device and time in the same way. The plain objects `statsOrigin` and
 * `costDay` are evaluated when the module loads, so the schemas they mention have to be declared
 * above them.
 */
import * as z from 'zod'
import { count, flag, lazy, nonEmpty, text, textUnits } from '../../kit.ts'

/* The statistics of the profile page: one record about activity and one about tokens for each device. */

/** A whole number that can be negative, such as milliseconds since 1970 or an offset in minutes. */
const signed = lazy(() => z.int())
/**
 * Has no range, so 0.4, 40 and -1 all pass. Code that shows a percentage can't rely on the schema
 * to keep it between two bounds.
 */
const share = lazy(() => z.number())

/**
 * Optional in a request but required in both statistics records, so an answer states which scope
 * it covers even if the request named none.
 */
export const ProfileScopeSchema = lazy(() => z.enum(['device', 'all']))
export const ProfileWindowSchema = lazy(() => z.enum(['7d', '30d', 'all']))

export const ProfileIdentitySchema = lazy(() =>
  z.object({
    name: textUnits(0, 80),
    handle: textUnits(0, 40),
    avatarColor: textUnits(0, 64),
    plan: textUnits(0, 40).optional(),
  }),
)
export type ProfileIdentity = z.infer<typeof ProfileIdentitySchema>

/**
 * `isCurrent` can be missing, which reads as undefined, so compare it with true instead of false
 * to find the current device.
 */
export const ProfileDeviceSchema = lazy(() =>
  z.object({
    id: text,
    label: text,
    platform: text,
    isCurrent: flag.optional(),
    lastActiveAt: signed.optional(),
  }),
)
export type ProfileDevice = z.infer<typeof ProfileDeviceSchema>

/**
 * Nothing here ties `currentDeviceId` to the list: an id that matches no device still parses, and
 * so does an empty list.
 */
export const ProfileDevicesSchema = lazy(() =>
  z.object({ devices: z.array(ProfileDeviceSchema), currentDeviceId: text }),
)
export type ProfileDevices = z.infer<typeof ProfileDevicesSchema>

/**
 * Takes the whole identity, not a partial one. A change of the name alone still has to carry the
 * handle and the avatar color, or parsing fails.
 */
export const ProfileIdentityUpdateSchema = lazy(() =>
  z.object({ identity: ProfileIdentitySchema, device: ProfileDeviceSchema }),
)
export type ProfileIdentityUpdate = z.infer<typeof ProfileIdentityUpdateSchema>

/** `utcOffsetMinutes` is positive east of Greenwich. The host needs it to group prompts by day and hour. */
export const ProfileStatsRequestSchema = lazy(() =>
  z.object({
    utcOffsetMinutes: z.number(),
    scope: ProfileScopeSchema.optional(),
    deviceId: text.optional(),
    provider: text.optional(),
    window: ProfileWindowSchema.optional(),
  }),
)
export type ProfileStatsRequest = z.infer<typeof ProfileStatsRequestSchema>

/**
 * Accepts null as well as a missing member, and parsing keeps the null. Readers have to expect
 * both, whereas `value` in an event may be missing but not null.
 */
const optionalName = lazy(() => text.nullish())

/**
 * One shape serves all kinds of events. The schema doesn't list the kinds or say which members go
 * with which kind, so a reader has to check for the members it needs.
 */
export const UsageEventSchema = lazy(() =>
  z.object({
    ts: z.number(),
    kind: nonEmpty,
    provider: optionalName,
    model: optionalName,
    mode: optionalName,
    effort: optionalName,
    name: optionalName,
    fast: flag.optional(),
    value: z.number().optional(),
  }),
)
export type UsageEvent = z.infer<typeof UsageEventSchema>
/**
 * One event that doesn't match makes the whole object fail to parse, not just that event.
 */
export const UsageEventsSchema = lazy(() => z.object({ events: z.array(UsageEventSchema) }))

/** One entry of a ranking. A model's key joins provider and model with U+001F. */
export const ShareEntrySchema = lazy(() =>
  z.object({ key: text, label: text, count: z.number(), percent: share }),
)
export type ShareEntry = z.infer<typeof ShareEntrySchema>

/**
 * Hours run from 0 to 23, so midnight is 0, and 24 is rejected.
 */
const hour = lazy(() => z.int().min(0).max(23))
/**
 * `hour` and `count` are the schemas and, through the shorthand, also the member names. Renaming
 * either constant would change the record. A list of these entries may skip hours or repeat one,
 * because the arrays below don't check for that.
 */
export const HourCountSchema = lazy(() => z.object({ hour, count }))
export type HourCount = z.infer<typeof HourCountSchema>

export const ActiveHourSchema = lazy(() => z.object({ hour, label: text, count }))
export type ActiveHour = z.infer<typeof ActiveHourSchema>

/**
 * With an array, `z.literal` accepts one of the listed numbers, not the array itself: 4 passes,
 * while 5 and 2.5 fail.
 */
export const HeatmapCellSchema = lazy(() =>
  z.object({ day: text, count, intensity: z.literal([0, 1, 2, 3, 4]) }),
)
export type HeatmapCell = z.infer<typeof HeatmapCellSchema>

/** The activity of each day, oldest first. */
export const StatsHeatmapSchema = lazy(() =>
  z.object({
    metric: z.enum(['prompts', 'tokens']),
    windowDays: count,
    cells: z.array(HeatmapCellSchema),
    max: count,
  }),
)
export type StatsHeatmap = z.infer<typeof StatsHeatmapSchema>

/**
 * The same entry is used in the lists `skills` and `mcps`, so `kind` isn't restricted by the list:
 * an entry of kind `tool` parses in both.
 */
export const ToolRunEntrySchema = lazy(() =>
  z.object({
    name: text,
    displayName: text,
    kind: z.enum(['skill', 'subagent', 'tool', 'mcp']),
    runCount: count,
  }),
)
export type ToolRunEntry = z.infer<typeof ToolRunEntrySchema>

export const AiActionEntrySchema = lazy(() =>
  z.object({
    type: z.enum(['commit', 'pr', 'conflict']),
    label: text,
    count,
    topProvider: text.optional(),
    topModel: text.optional(),
  }),
)
export type AiActionEntry = z.infer<typeof AiActionEntrySchema>

export const AccountOptionSchema = lazy(() => z.object({ key: text, label: text }))
export type AccountOption = z.infer<typeof AccountOptionSchema>

/**
 * No member is optional, so a device without activity still has to send each total.
 */
export const ProfileTotalsSchema = lazy(() =>
  z.object({
    totalThreads: count,
    totalPrompts: count,
    messagesSent: count,
    goalsSet: count,
    longestTaskMs: count,
    currentStreakDays: count,
    longestStreakDays: count,
    activeDays: count,
  }),
)
export type ProfileTotals = z.infer<typeof ProfileTotalsSchema>

/**
 * The top entries and the most active hour can be missing, so a page has to handle a ranking
 * without a leader. `fastModePercent` and the counts are required.
 */
export const ProfileInsightSummarySchema = lazy(() =>
  z.object({
    topProvider: ShareEntrySchema.optional(),
    topModel: ShareEntrySchema.optional(),
    topReasoning: ShareEntrySchema.optional(),
    fastModePercent: share,
    mostActiveHour: ActiveHourSchema.optional(),
    skillsExplored: count,
    totalSkillsUsed: count,
    workflowRuns: count,
    subagentRuns: count,
    mcpToolCalls: count,
  }),
)
export type ProfileInsightSummary = z.infer<typeof ProfileInsightSummarySchema>

const shares = lazy(() => z.array(ShareEntrySchema))
const toolRuns = lazy(() => z.array(ToolRunEntrySchema))
const aiActions = lazy(() => z.array(AiActionEntrySchema))

/**
 * Covers one period, and `RecentActivitySchema` uses it six times. The counts aren't checked
 * against each other: `weekdayPrompts` and `weekendPrompts` needn't add up to `prompts`.
 */
export const ActivityPeriodStatsSchema = lazy(() =>
  z.object({
    days: count,
    activeDays: count,
    threads: count,
    prompts: count,
    messages: count,
    goals: count,
    longestTaskMs: count,
    totalTurnMs: count,
    fastTurns: count,
    effortTurns: count,
    skillsUsed: count,
    workflowRuns: count,
    subagentRuns: count,
    mcpToolCalls: count,
    weekdayPrompts: count,
    weekendPrompts: count,
    providers: shares,
    models: shares,
    modes: shares,
    efforts: shares,
    hours: z.array(HourCountSchema),
    skills: toolRuns,
    mcps: toolRuns,
    aiActions,
  }),
)
export type ActivityPeriodStats = z.infer<typeof ActivityPeriodStatsSchema>

/** The periods that the profile page compares, such as today with yesterday. */
const recentPeriods = <T extends z.ZodType>(period: T) => ({
  today: period,
  yesterday: period,
  last7d: period,
  prev7d: period,
  last30d: period,
  prev30d: period,
})

/**
 * The spread puts the six periods next to `windowHours` instead of in an object of their own. The
 * periods are required, so a host that sends `recent` has to fill in all six, even those without
 * activity.
 */
export const RecentActivitySchema = lazy(() =>
  z.object({
    ...recentPeriods(ActivityPeriodStatsSchema),
    windowHours: z.array(HourCountSchema).optional(),
  }),
)
export type RecentActivity = z.infer<typeof RecentActivitySchema>

const statsOrigin = {
  scope: ProfileScopeSchema,
  device: ProfileDeviceSchema,
  generatedAt: signed,
  timezoneOffsetMinutes: signed,
}

export const ProfileCoreStatsSchema = lazy(() =>
  z.object({
    ...statsOrigin,
    identity: ProfileIdentitySchema,
    totals: ProfileTotalsSchema,
    promptHeatmap: StatsHeatmapSchema,
    insights: ProfileInsightSummarySchema,
    providers: shares,
    accounts: shares,
    models: shares,
    modes: shares,
    skills: toolRuns,
    mcps: toolRuns,
    aiActions,
    availableAccounts: z.array(AccountOptionSchema),
    recent: RecentActivitySchema.optional(),
  }),
)
export type ProfileCoreStats = z.infer<typeof ProfileCoreStatsSchema>

/**
 * A missing `estimatedCostUsd` differs from 0: the first gives no estimate, the second an estimate
 * of nothing. The token statistics also use this schema for accounts, so an account entry has to
 * name its provider too.
 */
export const ProviderTokenShareSchema = lazy(() =>
  z.object({
    provider: text,
    label: text,
    tokens: count,
    percent: share,
    estimatedCostUsd: z.number().optional(),
  }),
)
export type ProviderTokenShare = z.infer<typeof ProviderTokenShareSchema>

/** An amount as billed, not calculated from prices. */
export const ObservedAmountSchema = lazy(() => z.object({ currency: text, amount: z.number() }))
export type ObservedAmount = z.infer<typeof ObservedAmountSchema>

/**
 * `observed` is a list because each amount has its own currency, so the amounts can't simply be
 * added up. The estimate is a single number in dollars, where 0 passes and -0.01 fails.
 */
export const TokenPeriodStatsSchema = lazy(() =>
  z.object({
    tokens: count,
    estimatedUsd: z.number().nonnegative(),
    observed: z.array(ObservedAmountSchema),
    inputTokens: count,
    outputTokens: count,
    cacheReadTokens: count,
    cacheWriteTokens: count,
    providers: z.array(ProviderTokenShareSchema),
    models: shares,
  }),
)
export type TokenPeriodStats = z.infer<typeof TokenPeriodStatsSchema>

export const RecentTokenUsageSchema = lazy(() => z.object(recentPeriods(TokenPeriodStatsSchema)))
export type RecentTokenUsage = z.infer<typeof RecentTokenUsageSchema>

/**
 * Holds tokens in `categories` but dollars in `categoryCostUsd`. That is why the members are plain
 * numbers: a cost such as 0.37 has to pass, which a whole-number schema would reject.
 */
export const TokenCategoriesSchema = lazy(() =>
  z.object({ input: z.number(), output: z.number(), cacheRead: z.number(), cacheWrite: z.number() }),
)
export type TokenCategories = z.infer<typeof TokenCategoriesSchema>

export const CostTotalsSchema = lazy(() =>
  z.object({
    tokens: z.number(),
    unpricedTokens: z.number(),
    categorizedTokens: z.number(),
    observedTokens: z.number(),
    estimatedTokens: z.number(),
    observedSamples: z.number(),
    estimatedSamples: z.number(),
    observed: z.array(ObservedAmountSchema),
    estimatedUsd: z.number(),
    categories: TokenCategoriesSchema,
    cacheSavingsUsd: z.number().optional(),
    categoryCostUsd: TokenCategoriesSchema.optional(),
  }),
)
export type CostTotals = z.infer<typeof CostTotalsSchema>

/** The costs of one provider, model or account. The key is empty for costs that belong to none. */
export const CostBucketSchema = lazy(() => z.object({ key: text, label: text, totals: CostTotalsSchema }))
export type CostBucket = z.infer<typeof CostBucketSchema>

/** A price as the host read it. The client doesn't interpret the other members. */
export const PricingEntrySchema = lazy(() => z.looseObject({ id: text }))
export type PricingEntry = z.infer<typeof PricingEntrySchema>

/**
 * Shared by the daily totals and the daily lists per provider and model, so that `day` and
 * `totals` stay the same in all three.
 */
const costDay = { day: text, totals: CostTotalsSchema }
export const CostDaySchema = lazy(() => z.object(costDay))
export type CostDay = z.infer<typeof CostDaySchema>

export const ProfileCostStatsSchema = lazy(() => {
  // Providers, models and accounts have the same bucket shape, so one array schema serves all
  // three.
  const buckets = z.array(CostBucketSchema)
  // `dayProviders` and `dayModels` are flat lists. Two providers on one day give two entries with
  // the same `day`, so a reader has to group them by day itself.
  return z.object({
    totals: CostTotalsSchema,
    days: z.array(CostDaySchema),
    providers: buckets,
    models: buckets,
    accounts: buckets,
    pricing: z.array(PricingEntrySchema),
    dayProviders: z.array(z.object({ ...costDay, provider: text })).optional(),
    dayModels: z.array(z.object({ ...costDay, model: text })).optional(),
  })
})
export type ProfileCostStats = z.infer<typeof ProfileCostStatsSchema>

/**
 * `available` doesn't change which members are required: if it is false, the counts, the lists and
 * the heatmap still have to be present. `costs`, `recent` and `peakDay` can be missing in either
 * case.
 */
export const ProfileTokenStatsSchema = lazy(() =>
  z.object({
    ...statsOrigin,
    costs: ProfileCostStatsSchema.optional(),
    recent: RecentTokenUsageSchema.optional(),
    available: flag,
    windowDays: count,
    lifetimeTokens: count,
    peakDayTokens: count,
    peakDay: text.optional(),
    providers: z.array(ProviderTokenShareSchema),
    accounts: z.array(ProviderTokenShareSchema),
    models: shares,
    tokenHeatmap: StatsHeatmapSchema,
    unavailableProviders: z.array(text),
  }),
)
export type ProfileTokenStats = z.infer<typeof ProfileTokenStatsSchema>
