import type { SessionUpdate, Usage } from '@agentclientprotocol/sdk/unstable'
import * as z from 'zod'
import { valueAtPath } from '../../../renderer/contracts/helpers/valueAtPath.ts'
import type { AgentDefinition } from '../agentTable.ts'

export type Tokens = { input: number; output: number; cacheRead: number; cacheWrite: number }

/** What a turn used up, as far as its agent tells. */
export type Spent = {
  tokens: Tokens | undefined
  sessionCostUsd: number | undefined
  /** What sub-agents cost in this turn, where the session's cost is told without them. */
  helpersCostUsd?: number | undefined
}

/** Gathers what an agent says of tokens and cost, wherever it does. */
export type TurnMeter = {
  note(update: SessionUpdate): void
  /** Most agents count tokens in their answer to the prompt. */
  noteAnswer(usage: Usage, helpersCostUsd?: number): void
  /** What a sub-agent used up, where the answer is without that. */
  noteSubAgent(usage: Usage): void
  /** Reads the meter and sets it back. */
  take(): Spent
}

export function createTurnMeter({ sumsTokens }: Pick<AgentDefinition, 'sumsTokens'>): TurnMeter {
  let sumBefore: Tokens | undefined
  let tokens: Tokens | undefined
  let ofSubAgents: Tokens | undefined
  let sessionCostUsd: number | undefined
  let helpersCostUsd: number | undefined
  return {
    note(update) {
      if (update.sessionUpdate === 'usage_update' && update.cost?.currency === 'USD') {
        sessionCostUsd = update.cost.amount
      }
      const call = usageOfModelCall(update)
      if (call) tokens = addTokens(toTokens(call), tokens)
    },
    noteAnswer(usage, ofHelpers) {
      helpersCostUsd = ofHelpers
      const told = toTokens(usage)
      tokens = sumBefore ? addTokens(told, sumBefore, -1) : told
      if (Object.values(tokens).some((count) => count < 0)) tokens = told
      if (sumsTokens) sumBefore = told
    },
    noteSubAgent: (usage) => void (ofSubAgents = addTokens(toTokens(usage), ofSubAgents)),
    take() {
      const all = ofSubAgents ? addTokens(ofSubAgents, tokens) : tokens
      const spent = { tokens: all, sessionCostUsd, helpersCostUsd }
      tokens = ofSubAgents = sessionCostUsd = helpersCostUsd = undefined
      return spent
    },
  }
}

/** Some agents count only beside an empty piece of text, once for each time that they asked their model. */
export function usageOfModelCall(update: SessionUpdate): Usage | undefined {
  const usage = update.sessionUpdate === 'agent_message_chunk' ? update._meta?.usage : undefined
  return typeof valueAtPath(usage, ['totalTokens']) === 'number' ? (usage as Usage) : undefined
}

const count = z.number().default(0)
const AllModelsSchema = z.object({
  quota: z.object({
    model_usage: z
      .array(
        z.object({
          token_count: z.object({
            totalTokens: z.number(),
            inputTokens: count,
            outputTokens: count,
            cachedInputTokens: count,
            cachedWriteTokens: count,
          }),
        }),
      )
      .min(1),
  }),
})

/** What sub-agents used up as well, which Claude tells beside its answer, by model. */
export function usageOfAllModels(meta: unknown): Usage | undefined {
  const rows = AllModelsSchema.safeParse(meta).data?.quota.model_usage.map((row) => row.token_count)
  const sumOf = (name: keyof NonNullable<typeof rows>[number]) =>
    rows!.reduce((sum, row) => sum + row[name], 0)
  return (
    rows && {
      totalTokens: sumOf('totalTokens'),
      inputTokens: sumOf('inputTokens'),
      outputTokens: sumOf('outputTokens'),
      cachedReadTokens: sumOf('cachedInputTokens'),
      cachedWriteTokens: sumOf('cachedWriteTokens'),
    }
  )
}

export function addTokens(a: Tokens, b: Tokens | undefined, times = 1): Tokens {
  if (!b) return a
  return {
    input: a.input + times * b.input,
    output: a.output + times * b.output,
    cacheRead: a.cacheRead + times * b.cacheRead,
    cacheWrite: a.cacheWrite + times * b.cacheWrite,
  }
}

export const totalOf = ({ input, output, cacheRead, cacheWrite }: Tokens) =>
  input + output + cacheRead + cacheWrite

/** Agents differ on whether cached tokens are part of the input, and thoughts part of the output. Their total tells. */
function toTokens(usage: Usage): Tokens {
  const count = (value: unknown) => (Number.isSafeInteger(value) ? Math.max(0, value as number) : 0)
  const [input, output, total] = [
    count(usage.inputTokens),
    count(usage.outputTokens),
    count(usage.totalTokens),
  ]
  const [cacheRead, cacheWrite] = [count(usage.cachedReadTokens), count(usage.cachedWriteTokens)]
  const cached = cacheRead + cacheWrite
  const fresh = total > 0 && input + output + cached > total ? Math.max(0, input - cached) : input
  const thoughts = Math.min(count(usage.thoughtTokens), Math.max(0, total - fresh - output - cached))
  return { input: fresh, output: output + thoughts, cacheRead, cacheWrite }
}
