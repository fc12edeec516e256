import type { HostCompletedTurn } from '../../contracts/records/threads/runtimeEvent.ts'
import type { CompletedTurn } from '../../state/conversation/items/types.ts'

/* Hosts send the times of turns as strings. The timeline needs them as numbers. */

/** Skips turns with invalid times. */
export function readCompletedTurns(turns: readonly HostCompletedTurn[]): CompletedTurn[] {
  return turns
    .map(({ startedAt, endedAt, ...turn }) => ({
      ...turn,
      startedAt: Date.parse(startedAt),
      endedAt: Date.parse(endedAt),
    }))
    .filter(({ startedAt, endedAt }) => !Number.isNaN(startedAt) && !Number.isNaN(endedAt))
}

export function writeCompletedTurns(turns: readonly CompletedTurn[]): HostCompletedTurn[] {
  return turns.map(({ startedAt, endedAt, ...turn }) => ({
    ...turn,
    startedAt: new Date(startedAt).toISOString(),
    endedAt: new Date(endedAt).toISOString(),
  }))
}
