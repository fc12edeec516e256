import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { DatabaseSync } from '@photostructure/sqlite'
import type { Place } from './place.ts'
import { installStandInAgent } from './standInAgent.ts'

/** Installs a fake Codex agent whose session has an unfinished goal. */
export function installCodexWithGoal(place: Place, objective: string): void {
  installStandInAgent(place, 'codex-acp', { models: { one: 'One' }, says: 'I have begun with the window.' })
  // Throws if the folder exists, so this can't run twice for one place.
  mkdirSync(join(place.home, '.codex'))
  const database = new DatabaseSync(join(place.home, '.codex', 'goals_1.sqlite'))
  database.exec(`CREATE TABLE thread_goals (
    thread_id TEXT PRIMARY KEY, goal_id TEXT, objective TEXT, status TEXT, token_budget INTEGER,
    tokens_used INTEGER, time_used_seconds INTEGER, updated_at_ms INTEGER)`)
  database
    .prepare('INSERT INTO thread_goals VALUES (?, ?, ?, ?, ?, ?, ?, ?)')
    .run('stand-in', 'goal', objective, 'paused', 200_000, 48_200, 840, Date.now())
  database.close()
}
