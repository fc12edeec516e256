import type { Usage } from '@agentclientprotocol/sdk/unstable'
import * as z from 'zod'
import { parseJson } from '../../../renderer/contracts/helpers/parseJson.ts'
import type { AgentDefinition } from '../agentTable.ts'
import { readEndOfCodexRecord } from '../own/codexRecord.ts'

const TotalSchema = z.object({
  payload: z.object({
    info: z.object({
      total_token_usage: z.object({
        input_tokens: z.number(),
        cached_input_tokens: z.number().default(0),
        cache_write_input_tokens: z.number().default(0),
        output_tokens: z.number(),
        total_tokens: z.number(),
      }),
    }),
  }),
})

type Sum = Record<
  'inputTokens' | 'outputTokens' | 'cachedReadTokens' | 'cachedWriteTokens' | 'totalTokens',
  number
>

/**
 * Returns a function that counts what a sub-agent of Codex has used. It reads this from the record of the
 * sub-agent's session, because Codex itself only reports the size of the context. Call it when the sub-agent
 * starts, and each time that it stops working.
 *
 * The first call returns nothing. The usage recorded by then is from the conversation that started the
 * sub-agent, or from long ago, so only what follows is counted.
 */
export function countCodexSubAgents(definition: Pick<AgentDefinition, 'home' | 'env'>) {
  const counted = new Map<string, Promise<Sum>>()
  return async (sessionId: string, isAtRest: boolean): Promise<Usage | undefined> => {
    const known = counted.get(sessionId)
    if (known && !isAtRest) return undefined
    // In the agent protocol, a sub-agent's id begins with the id of the session that has started it. Codex's
    // records only use the part after the last colon.
    const sum = readSum(definition, sessionId.slice(sessionId.lastIndexOf(':') + 1))
    counted.set(sessionId, sum)
    const [before, now] = [await known, await sum]
    if (!before) return undefined
    return {
      inputTokens: now.inputTokens - before.inputTokens,
      outputTokens: now.outputTokens - before.outputTokens,
      cachedReadTokens: now.cachedReadTokens - before.cachedReadTokens,
      cachedWriteTokens: now.cachedWriteTokens - before.cachedWriteTokens,
      totalTokens: now.totalTokens - before.totalTokens,
    }
  }
}

async function readSum(definition: Pick<AgentDefinition, 'home' | 'env'>, id: string): Promise<Sum> {
  const lines = await readEndOfCodexRecord(definition, id).catch(() => [])
  const line = lines.findLast((text) => text.includes('"total_token_usage":{'))
  const told = line ? TotalSchema.safeParse(parseJson(line)).data?.payload.info.total_token_usage : undefined
  return {
    inputTokens: told?.input_tokens ?? 0,
    outputTokens: told?.output_tokens ?? 0,
    cachedReadTokens: told?.cached_input_tokens ?? 0,
    cachedWriteTokens: told?.cache_write_input_tokens ?? 0,
    totalTokens: told?.total_tokens ?? 0,
  }
}
