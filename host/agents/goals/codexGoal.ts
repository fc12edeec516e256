import { readdir } from 'node:fs/promises'
import { join } from 'node:path'
import { DatabaseSync } from '@photostructure/sqlite'
import type { AgentDefinition } from '../agentTable.ts'
import { readEndOfCodexRecord } from '../own/codexRecord.ts'
import { codexHome } from '../setup/codexHome.ts'

export type AgentGoal = {
  goalId: string
  objective: string
  status: string
  tokenBudget?: number
  tokensUsed: number
  timeUsedSeconds: number
  updatedAt: string
}

type Row = {
  goal_id: string
  objective: string
  status: string
  token_budget: number | null
  tokens_used: number
  time_used_seconds: number
  updated_at_ms: number
}

/**
 * Reads the goal towards which Codex works in a session. Uses Codex's own database, because Codex accepts
 * changes of a goal from the host, but doesn't report any.
 */
export async function readCodexGoal(
  definition: Pick<AgentDefinition, 'home' | 'env'>,
  sessionId: string,
): Promise<AgentGoal | undefined> {
  const home = codexHome(definition)
  const names = await readdir(home).catch(() => [])
  const versions = names.flatMap((name) => /^goals_(\d+)\.sqlite$/.exec(name)?.[1] ?? [])
  if (versions.length === 0) return undefined
  const newest = Math.max(...versions.map(Number))
  const database = new DatabaseSync(join(home, `goals_${newest}.sqlite`), { readOnly: true })
  try {
    const row = database.prepare('SELECT * FROM thread_goals WHERE thread_id = ?').get(sessionId) as
      | Row
      | undefined
    return (
      row && {
        goalId: row.goal_id,
        objective: row.objective,
        status: row.status,
        ...(row.token_budget !== null && { tokenBudget: row.token_budget }),
        tokensUsed: row.tokens_used,
        timeUsedSeconds: row.time_used_seconds,
        updatedAt: new Date(row.updated_at_ms).toISOString(),
      }
    )
  } finally {
    database.close()
  }
}

/**
 * Whether Codex is working, according to its own records. When it continues with a goal by itself, it only
 * reports that to the host after its model has answered.
 */
export async function isCodexAtWork(
  definition: Pick<AgentDefinition, 'home' | 'env'>,
  sessionId: string,
): Promise<boolean> {
  const lines = await readEndOfCodexRecord(definition, sessionId)
  const edge = lines.findLast((line) => /"type":"(task_started|task_complete|turn_aborted)"/.test(line))
  // These are only the last lines of the record. If they contain no start or end of a turn, Codex is in the
  // middle of a long one.
  return edge ? edge.includes('"type":"task_started"') : lines.length > 0
}
