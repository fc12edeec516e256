import type { MemoryStatus } from '../../contracts/records/extensions/memory.ts'
import { t } from '../../frame/text/t.ts'

/**
 * Summarizes the state of the agents' long-term memory: notes to review, the result of the last review, or
 * the number of memories.
 */
export function memoryStatusText(status: MemoryStatus | undefined, isEnabled: boolean): string {
  if (!isEnabled) return t('Off')
  if (!status) return t('On')
  const { pendingCandidates = 0, entryCount = 0, lastDreamCounts: counts, lastDreamSummary: summary } = status
  if (pendingCandidates > 0)
    return t('{count, plural, one {# memory waiting} other {# memories waiting}}', {
      count: pendingCandidates,
    })

  // If the last automatic review of the memories changed nothing, show their number instead of the review's
  // result.
  const changedNothing = counts
    ? counts.promoted + counts.suggested + counts.retired === 0
    : summary?.startsWith('Promoted 0. Suggested 0')
  const lastRun = counts ? t('Last review: {promoted} kept, {suggested} suggested', counts) : summary
  if (lastRun && !(changedNothing && entryCount > 0)) return lastRun
  return t('{count, plural, one {# memory saved} other {# memories saved}}', { count: entryCount })
}
