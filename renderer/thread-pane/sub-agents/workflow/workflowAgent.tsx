/*
 * Turns one agent of a workflow into what its row in the list shows: an icon, a short label and a
 * line of facts. The states 'done', 'failed' and 'cancelled' are final, and other states are
 * treated as still running. The functions keep no state and work from their arguments alone.
 */
import { Check, X } from 'lucide-react'
import type { WorkflowRunAgent } from '../../../contracts/records/threads/workflowRun.ts'
import { formatDurationSeconds } from '../../../frame/controls/formatDurationSeconds.ts'
import { PixelLoader } from '../../../frame/controls/PixelLoader.tsx'
import { t } from '../../../frame/text/t.ts'
import { tokensLabel } from '../../../timeline/rows/subAgentRun/subAgentProgress.ts'

export const hasFinished = ({ state }: WorkflowRunAgent) => ['done', 'failed', 'cancelled'].includes(state)

/**
 * Removes the phase from an agent's label. Scripts often put it there, and the tab above already shows it.
 */
export function labelWithoutPhase({ label, phaseTitle }: WorkflowRunAgent): string {
  // An empty `rest` can't match the pattern below, so the full label is returned.
  const rest = phaseTitle && label.startsWith(phaseTitle) ? label.slice(phaseTitle.length) : ''
  // 'Mix: rye' in phase 'Mix' leaves ': rye' and gives 'rye'. 'Mixer' leaves 'er', which has no
  // separator, so it stays whole.
  return /^\s*[:/·—-]\s*(.+)$/s.exec(rest)?.[1] ?? label
}

export function agentFacts(agent: WorkflowRunAgent, modelName: string | undefined): string {
  // Missing and zero values are filtered out, so an agent without facts gives an empty string. The
  // duration waits for a final state: 65_000 ms is then formatted as 65 seconds.
  const { tokens, toolCalls, durationMs } = agent
  return [
    modelName,
    tokens && tokensLabel(tokens),
    toolCalls && t('{count, plural, one {# tool} other {# tools}}', { count: toolCalls }),
    hasFinished(agent) && durationMs && formatDurationSeconds(Math.round(durationMs / 1000)),
  ]
    .filter(Boolean)
    .join(' · ')
}

export function WorkflowAgentStateIcon({ state }: { state: string }) {
  if (state === 'done') return <Check aria-label={t('Done')} className="size-3.5 shrink-0" />
  // An unknown state gets the loader too, in line with `hasFinished`.
  if (state !== 'failed' && state !== 'cancelled') return <PixelLoader size="xs" />
  return (
    <X
      aria-label={state === 'failed' ? t('Failed') : t('Cancelled')}
      className="size-3.5 shrink-0 text-danger"
    />
  )
}
