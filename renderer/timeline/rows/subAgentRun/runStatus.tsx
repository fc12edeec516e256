/*
 * Renders the short status texts of runs: a line of progress chips for a single agent, and a
 * summary of agents, time, tokens and tools for a workflow. Both leave out facts that are missing
 * or zero. Neither loads anything; the caller passes in the progress or the run.
 */
import { Fragment } from 'react'
import type { WorkflowRun } from '../../../contracts/records/threads/workflowRun.ts'
import { formatDurationSeconds } from '../../../frame/controls/formatDurationSeconds.ts'
import { PixelLoader } from '../../../frame/controls/PixelLoader.tsx'
import { t } from '../../../frame/text/t.ts'
import { LineSeparator } from '../RowLine.tsx'
import { subAgentProgressChips, tokensLabel, type ProgressFacts } from './subAgentProgress.ts'

type LineProps = ProgressFacts & { leadingSeparator?: boolean; className?: string; liveClassName?: string }

export function SubAgentProgressLine({
  leadingSeparator,
  className = '',
  liveClassName = 'max-w-[24ch]',
  ...facts
}: LineProps) {
  // Each kind occurs at most once among the chips, so it can serve as the key below.
  const chips = subAgentProgressChips(facts)
  if (chips.length === 0) return null
  // Only the live label may be truncated, so it alone carries its full text as a tooltip. The
  // other chips keep their width.
  return (
    <span className={`inline-flex min-w-0 items-center gap-1.5 whitespace-nowrap tabular-nums ${className}`}>
      {chips.map(({ kind, label }, index) => (
        <Fragment key={kind}>
          {(index > 0 || leadingSeparator) && <LineSeparator />}
          <span
            title={kind === 'live' ? label : undefined}
            className={kind === 'live' ? `truncate ${liveClassName}` : 'shrink-0'}
          >
            {label}
          </span>
        </Fragment>
      ))}
    </span>
  )
}

const FINISHED_STATES = new Set(['done', 'failed', 'cancelled'])

/** Shows the state of a workflow. Without a `run`, the workflow is still starting. */
export function WorkflowRunSummary({ run, live }: { run: WorkflowRun | null; live: boolean }) {
  const agents = run ? [...run.phases.flatMap((phase) => phase.agents), ...run.unphasedAgents] : []
  const { agentCount = 0, durationMs, totalTokens, totalToolCalls } = run ?? {}
  // The run's own count and its list of agents can differ, so take the larger: a count of 5 with 3
  // agents listed, 2 of them finished, reads "2/5 agents".
  const total = Math.max(agentCount, agents.length)
  const hasEndedBadly = run?.status === 'failed' || run?.status === 'cancelled'
  // Failed and cancelled agents count as finished too, because they will not run any further.
  const finished = agents.filter(({ state }) => FINISHED_STATES.has(state)).length
  const parts = [
    total > 0
      ? t('{finished}/{total, plural, one {# agent} other {# agents}}', { finished, total })
      : live && t('Starting…'),
    durationMs && formatDurationSeconds(Math.round(durationMs / 1000)),
    totalTokens && tokensLabel(totalTokens),
    totalToolCalls && t('{count, plural, one {# tool} other {# tools}}', { count: totalToolCalls }),
  ].filter(Boolean)
  // With no parts at all the summary says that the run is done, unless it failed or was cancelled,
  // which the caller shows itself.
  return (
    <span className="inline-flex items-center gap-1.5 whitespace-nowrap tabular-nums">
      {parts.join(' · ') || (!hasEndedBadly && t('Done'))}
      {live && <PixelLoader size="xs" />}
    </span>
  )
}
