/**
 * The data of each kind of insight card. The card's id is `insight:<kind>`, followed by a key for some kinds.
 */
type Payloads = {
  /**
   * The property name is the kind, so `streak` gets the id `insight:streak`, and these fields lie
   * directly on the card next to the id.
   */
  streak: { current: number; longest: number }
  'week-prompts': { prompts: number; daily: number[]; busiestDay?: string }
  'top-model': { label: string; percent: number }
  'active-hour': { hour: number }
  'longest-task': { minutes: number }
  'provider-switch': { fromLabel: string; toLabel: string; toPercent: number }
  'model-switch': { fromLabel: string; toLabel: string; toPercent: number }
  'week-velocity': Trend & { current: number; previous: number }
  'month-velocity': Trend & { current: number; previous: number }
  'yesterday-summary': { prompts: number; topProvider?: string; topProviderPercent?: number; tokens?: number }
  'yesterday-spike': { prompts: number; multiplier: number }
  'yesterday-model': { model: string; percent: number }
  'yesterday-longest-task': { minutes: number }
  'yesterday-tokens': { tokens: number; estimatedUsd: number }
  'today-momentum': { prompts: number; topProvider?: string; tokens?: number }
  'week-active-days': { activeDays: number; totalDays: number }
  /**
   * The percentage is a plain number here and carries no bounds; the slot is one of three fixed
   * words, so a new slot has to be added to this union first.
   */
  chronotype: { slot: 'night' | 'early' | 'evening'; percent: number }
  'hour-shift': { fromHour: number; toHour: number }
  'weekend-rhythm': { focus: 'weekend' | 'weekday'; percent: number }
  'mode-behavior': { modeLabel: string; percent: number; prevPercent?: number }
  'fast-mode': { percent: number; prevPercent?: number }
  'reasoning-habit': { effort: string; percent: number }
  'turn-pace': { avgSeconds: number } & Delta
  'week-top-skill': { name: string; count: number }
  'week-top-mcp': { name: string; count: number }
  'week-subagents': { count: number } & Delta
  'week-workflows': { count: number }
  'week-ai-git': { commits: number; prs: number; conflicts: number }
  'tokens-trend': Trend & { tokens: number }
  'weekly-cost': { estimatedUsd: number; tokens: number }
  'cache-efficiency': { percent: number; cacheReadTokens: number }
  'envs-active': { count: number; period: 'yesterday' | '7d' }
  'env-top': { envLabel: string; percent: number }
  'env-specialization': { envA: string; providerA: string; envB: string; providerB: string }
  'total-milestone': { totalPrompts: number; totalThreads: number }
}

/**
 * Kinds whose id needs a key after the kind, as in `insight:new-model:<key>`, so that two cards of
 * one kind can have different ids. The type accepts any string as the key.
 */
type KeyedPayloads = {
  'new-model': { model: string; prompts: number }
  'provider-delta': Trend & { provider: string; current: number; previous: number; period: '7d' | '30d' }
  'model-delta': Trend & { model: string; current: number; previous: number }
  'env-surge': { envLabel: string; percent: number }
}

/**
 * Derived from both maps, so an entry added to either one becomes a valid kind without a change
 * here.
 */
export type InsightKind = keyof Payloads | keyof KeyedPayloads
export type InsightOf<Kind extends InsightKind> = Card & IdAndPayload<Kind>

/**
 * The condition distributes over a union of kinds and looks in the map without keys first, so a
 * name present in both maps would lose its key. For example, `streak` gives exactly
 * `insight:streak`, while `env-surge` gives `insight:env-surge:` followed by any string.
 */
type IdAndPayload<Kind extends InsightKind> = Kind extends keyof Payloads
  ? { id: `insight:${Kind}` } & Payloads[Kind]
  : Kind extends keyof KeyedPayloads
    ? { id: `insight:${Kind}:${string}` } & KeyedPayloads[Kind]
    : never

/**
 * The fields that cards of all kinds share. They are intersected with the payload, so a payload
 * field must not reuse one of these names with a conflicting type.
 */
type Card = {
  category: 'milestone' | 'trend' | 'switch' | 'yesterday' | 'today' | 'behavior' | 'tokens' | 'tools' | 'env'
  /** Cards about the same subject share this value, so that a list can show only one of them. */
  subject: string
  /** From 45 to 98; higher is more important. */
  priority: number
}

/**
 * Builds one object type per kind and joins them into a union. There is no separate field for the
 * kind: the id is what tells the members apart.
 */
export type UsageInsight = { [Kind in InsightKind]: InsightOf<Kind> }[InsightKind]

/**
 * Both fields are required, and the sign of the change is expressed by the direction.
 */
export type Trend = { direction: 'up' | 'down'; percent: number }
/**
 * Unlike in a trend, both fields are optional, so a card can exist without a comparison to an
 * earlier value.
 */
export type Delta = { direction?: 'up' | 'down'; deltaPercent?: number }
