import type { SessionUpdate, Usage } from '@agentclientprotocol/sdk/unstable'
import * as z from 'zod'
import { valueAtPath } from '../../../renderer/contracts/helpers/valueAtPath.ts'
import type { AgentDefinition } from '../agentTable.ts'

export type Tokens = { input: number; output: number; cacheRead: number; cacheWrite: number }

/** What a turn has used, as far as its agent reports it. */
export type Spent = {
  tokens: Tokens | undefined
  sessionCostUsd: number | undefined
  /** The cost of sub-agents in this turn, if the session's cost doesn't include it. */
  helpersCostUsd?: number | undefined
}

/** Collects what an agent reports about tokens and cost, in whichever message it does so. */
export type TurnMeter = {
  note(update: SessionUpdate): void
  /** Counts the tokens in the answer to a prompt, where most agents report them. */
  noteAnswer(usage: Usage, helpersCostUsd?: number): void
  /** Counts what a sub-agent has used, if the agent's answer to the prompt doesn't include it. */
  noteSubAgent(usage: Usage): void
  /** Returns what the turn has used, and resets the counts for the next one. */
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

/**
 * Returns the tokens of one call to the model. Some agents only report tokens in this way, along with an
 * empty text.
 */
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

/** Returns the tokens of a turn including its sub-agents. Claude's answer lists them for each model. */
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

/**
 * Converts an agent's counts of tokens. Agents differ on whether the input includes cached tokens, and on
 * whether the output includes the model's thoughts. The total shows which is the case.
 */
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
