import { existsSync, readFileSync } from 'node:fs'
import type { SessionInfo, SessionUpdate } from '@agentclientprotocol/sdk/unstable'

export type EarlierSession = SessionInfo & { updates: (SessionUpdate & { bySubAgent?: string })[] }

/** It keeps nothing from one process to the next. Whoever wants it to have a past names a file with one. */
export function readEarlierSessions(): EarlierSession[] {
  const file = process.env.PRACTICE_SESSIONS
  return file && existsSync(file) ? (JSON.parse(readFileSync(file, 'utf8')) as EarlierSession[]) : []
}
