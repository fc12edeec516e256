/*
 * Finds out how many lines an edit added and removed, preferring numbers that the payload already
 * contains. Only without them is the edit turned into a unified diff and its marked lines counted,
 * once per payload object.
 */
import { isRecord } from '../../../../contracts/helpers/isRecord.ts'
import type { RuntimePayload } from '../../../../contracts/records/threads/runtimeEvent.ts'
import { editDiffText } from './editDiffText.ts'

export type LineStats = { added: number; removed: number }

/** Returns how many lines a change has touched, as counted by its agent. */
export function lineStatsOf(payload: unknown): LineStats | undefined {
  // A missing count is taken as 0 if the other one is present. If either is invalid, such as
  // "many", only `linesCreated` can still give a result.
  if (!isRecord(payload)) return undefined
  const { linesAdded, linesRemoved, linesCreated } = payload
  if (linesAdded !== undefined || linesRemoved !== undefined) {
    const [added, removed] = [linesAdded ?? 0, linesRemoved ?? 0]
    if (isCount(added) && isCount(removed)) return { added, removed }
  }
  return isCount(linesCreated) ? { added: linesCreated, removed: 0 } : undefined
}

/**
 * Null records that a payload has no diff, so that it isn't searched again. Entries belong to the
 * payload object, so a payload changed in place would keep its old count.
 */
const counted = new WeakMap<RuntimePayload, LineStats | null>()

/**
 * Returns how many lines an edit has changed. If the agent hasn't counted them, they are counted in a diff,
 * so the result is cached.
 */
export function editLineStats(payload: RuntimePayload): LineStats | undefined {
  const given = lineStatsOf(payload) ?? givenSummary(payload.diffSummary)
  if (given) return given
  let stats = counted.get(payload)
  if (stats === undefined) counted.set(payload, (stats = countDiffLines(editDiffText(payload))))
  return stats ?? undefined
}

function givenSummary(summary: unknown): LineStats | undefined {
  if (!isRecord(summary) || !isCount(summary.added) || !isCount(summary.removed)) return undefined
  return { added: summary.added, removed: summary.removed }
}

function countDiffLines(diff: string | undefined): LineStats | null {
  if (diff === undefined) return null
  const stats = { added: 0, removed: 0 }
  // File headers also begin with "+++" and "---", so lines count only after a "@@" line. Inside a
  // hunk, "--- old" is a removed line "-- old" and does count.
  let isInHunk = false
  for (const line of diff.split('\n')) {
    if (line.startsWith('diff --git ')) isInHunk = false
    else if (line.startsWith('@@')) isInHunk = true
    else if (isInHunk && line.startsWith('+')) stats.added++
    else if (isInHunk && line.startsWith('-')) stats.removed++
  }
  return stats
}

function isCount(value: unknown): value is number {
  // Rejects fractions, NaN, negative numbers and numbers written as text.
  return Number.isSafeInteger(value) && (value as number) >= 0
}
