import { existsSync, readFileSync } from 'node:fs'
import type { SessionInfo, SessionUpdate } from '@agentclientprotocol/sdk/unstable'

export type EarlierSession = SessionInfo & { updates: (SessionUpdate & { bySubAgent?: string })[] }

/** Reads earlier sessions from the file in `PRACTICE_SESSIONS`. The practice agent itself stores none. */
export function readEarlierSessions(): EarlierSession[] {
  const file = process.env.PRACTICE_SESSIONS
  return file && existsSync(file) ? (JSON.parse(readFileSync(file, 'utf8')) as EarlierSession[]) : []
}
