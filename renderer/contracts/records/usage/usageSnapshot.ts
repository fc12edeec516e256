/*
 * Declares the zod schemas for reading the usage of accounts: the request, the answer, and the
 * requests for signing in or storing a key. An answer carries a list of snapshots, and a snapshot
 * carries the limits of one account along with optional cost, tokens and credits. The usage rings
 * work on the inferred `UsageWindow`.
 */
import * as z from 'zod'
import { count, flag, lazy, nonEmpty, text } from '../../kit.ts'

/**
 * Zero passes and negative numbers fail. It is also a member name in `UsageCostSchema` through the
 * shorthand, so renaming it would change that record.
 */
const amount = lazy(() => z.number().nonnegative())
const UsagePeriodSchema = lazy(() => z.enum(['today', '7d', '30d', 'cycle']))

/**
 * One limit of an account. Several providers share the ids `session-5h`, `daily`, `weekly`, `monthly` and
 * `extra-usage`. Others belong to one provider, such as `cursor-auto` or `antigravity:<group>:<window>`.
 */
export const UsageWindowSchema = lazy(() =>
  z.object({
    id: text,
    label: text,
    usedPercent: z.number().min(0).max(100),
    resetsAt: count.optional(),
    used: amount.optional(),
    limit: amount.optional(),
    unit: z.enum(['usd', 'requests', 'credits']).optional(),
    currency: text.optional(),
    breakdown: z
      .array(
        z.object({
          label: text,
          used: z.number().optional(),
          limit: z.number().optional(),
          currency: text.optional(),
          tokens: z.number().optional(),
        }),
      )
      .optional(),
  }),
)
/**
 * `usedPercent` is required while `used` and `limit` are optional, so limits can be compared even
 * if the provider reports no amounts. A value such as 104 is rejected, not reduced to 100, so the
 * sender has to limit it first.
 */
export type UsageWindow = z.infer<typeof UsageWindowSchema>

export const UsageCostSchema = lazy(() =>
  z.object({ currency: text, amount, period: UsagePeriodSchema, estimated: flag }),
)
export type UsageCost = z.infer<typeof UsageCostSchema>

export const UsageTokensSchema = lazy(() =>
  z.object({
    total: amount.optional(),
    input: amount.optional(),
    output: amount.optional(),
    cacheRead: amount.optional(),
    cacheWrite: amount.optional(),
    period: UsagePeriodSchema.optional(),
  }),
)
export type UsageTokens = z.infer<typeof UsageTokensSchema>

/**
 * `balance` is a plain number, unlike the amounts above, so an overdrawn balance such as -2.5
 * passes.
 */
export const UsageCreditsSchema = lazy(() =>
  z.object({
    balance: z.number(),
    currency: text.optional(),
    label: text.optional(),
    unlimited: flag.optional(),
  }),
)
export type UsageCredits = z.infer<typeof UsageCreditsSchema>

/** What a host last read about the usage of one account, or why it couldn't read it. */
export const ProviderUsageSnapshotSchema = lazy(() =>
  z.object({
    providerId: text,
    status: z.enum([
      'ok',
      'auth-missing',
      'app-not-running',
      'rate-limited',
      'quota-hit',
      'unsupported',
      'error',
    ]),
    plan: text.optional(),
    authenticatedAs: text.optional(),
    windows: z.array(UsageWindowSchema),
    cost: UsageCostSchema.optional(),
    tokens: UsageTokensSchema.optional(),
    credits: UsageCreditsSchema.optional(),
    fetchedAt: count,
    rateLimitedUntil: count.optional(),
    error: text.optional(),
  }),
)
/**
 * `windows` is required whatever the status, so a failed read has to send an empty list.
 * `pickUsageRings` then returns no rings.
 */
export type ProviderUsageSnapshot = z.infer<typeof ProviderUsageSnapshotSchema>

/**
 * A missing `providerIds` and an empty list both parse and stay distinct, so the receiver can tell
 * them apart.
 */
export const ProviderUsageRequestSchema = lazy(() =>
  z.object({ providerIds: z.array(text).optional(), force: flag.optional() }),
)
export type ProviderUsageRequest = z.infer<typeof ProviderUsageRequestSchema>

/**
 * The window ids in `ringLayouts` aren't checked against the snapshots, so a lookup by such an id
 * can find nothing.
 */
export const ProviderUsageAnswerSchema = lazy(() =>
  z.object({
    snapshots: z.array(ProviderUsageSnapshotSchema),
    fromCache: flag,
    ringLayouts: z
      .record(text, z.object({ outerWindowId: nonEmpty.optional(), innerWindowId: nonEmpty.optional() }))
      .optional(),
  }),
)
export type ProviderUsageAnswer = z.infer<typeof ProviderUsageAnswerSchema>

export const UsageProviderRequestSchema = lazy(() => z.object({ providerId: text }))
export type UsageProviderRequest = z.infer<typeof UsageProviderRequestSchema>

export const UsageApiKeyRequestSchema = lazy(() => z.object({ providerId: text, apiKey: nonEmpty }))
export type UsageApiKeyRequest = z.infer<typeof UsageApiKeyRequestSchema>

/**
 * What to do if the user signs in to a provider and is already signed in there: use that account, change to
 * another one, or cancel.
 */
export const UsageLoginConfirmationSchema = lazy(() =>
  z.object({ requestId: nonEmpty, action: z.enum(['use', 'change', 'cancel']) }),
)
export type UsageLoginConfirmation = z.infer<typeof UsageLoginConfirmationSchema>
