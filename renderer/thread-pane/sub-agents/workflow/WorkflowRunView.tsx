/*
 * Reads a workflow's run, merges it with the plan, and shows the agents of one phase beside the
 * work of the selected one. The state holds just the user's choice. The phase, the list and the
 * selected agent are derived from it at each render, so a new read of the run shows up without any
 * syncing. Agents outside the phases get a row at the bottom, or fill the list if there are no
 * phases. Totals and status come from the run itself, so they are missing until it is loaded.
 */
import { CircleAlert } from 'lucide-react'
import { useState } from 'react'
import { modelDisplayName } from '../../../agents/modelLabels.ts'
import type { ProjectLocation } from '../../../contracts/records/projects/location.ts'
import type { WorkflowRun, WorkflowRunAgent } from '../../../contracts/records/threads/workflowRun.ts'
import { Button } from '../../../frame/controls/Button.tsx'
import { SegmentedTabs } from '../../../frame/controls/SegmentedTabs.tsx'
import { t } from '../../../frame/text/t.ts'
import type { WorkflowView } from '../../../state/conversation/projection/workflow/workflowRunView.ts'
import { WorkflowRunSummary } from '../../../timeline/rows/subAgentRun/runStatus.tsx'
import { useWorkflowRun } from '../../../timeline/rows/subAgentRun/useWorkflowRun.ts'
import { ThreadDockListItem } from '../../docks/kit/ThreadDockList.tsx'
import { mergePlannedAgents } from './mergePlannedAgents.ts'
import { agentFacts, hasFinished, labelWithoutPhase, WorkflowAgentStateIcon } from './workflowAgent.tsx'
import { WorkflowAgentDetail } from './WorkflowAgentDetail.tsx'

type Props = { itemId: string; workflow: WorkflowView; projectLocation: ProjectLocation | undefined }

/**
 * A workflow's phases and agents, with the work of the selected one. Shows the plan until the run is loaded.
 */
export function WorkflowRunView({ itemId, workflow, projectLocation }: Props) {
  const { manifestPath, transcriptDir } = workflow
  const { run, loading, error } = useWorkflowRun(itemId, manifestPath, projectLocation, transcriptDir, true)
  // Keeps a title and an id instead of objects, because a new read of the run can bring new
  // objects. It starts empty, which means the first phase and no agent.
  const [chosen, choose] = useState<{ phase?: string; agentId?: string }>({})
  // Works with a null run too: the result is then the planned phases with empty agent lists.
  const { phases, unphasedAgents } = mergePlannedAgents(run, workflow)
  // Falls back to the first phase if nothing is chosen or the chosen title is gone. It is
  // undefined only if there are no phases.
  const phase = phases.find(({ title }) => title === chosen.phase) ?? phases[0]
  // Without phases, the unphased agents are the main list, and the row at the bottom is left out
  // so that they don't appear twice.
  const listed = phase?.agents ?? unphasedAgents
  // Look for the selected agent in all phases, because it may have moved to another phase since the last
  // read.
  const selected = [...listed, ...phases.flatMap(({ agents }) => agents), ...unphasedAgents].find(
    ({ agentId }) => agentId === chosen.agentId,
  )
  // Keeps the chosen phase, so an agent from the bottom row opens without changing the tab. The
  // tabs do the opposite: they store only the phase, which clears the agent.
  const select = ({ agentId }: WorkflowRunAgent) => choose({ ...chosen, agentId })

  function emptyHint(): string {
    // Tests `run` as well, so that reading again doesn't bring back the loading text once a run is
    // there.
    if (!run && loading) return t('Loading…')
    // Agents delete their records after some weeks.
    if (!run) return t("Nothing is known about its agents. They haven't started, or their records are gone.")
    // From here on a run exists, so the list is empty because of what the run or plan contains.
    return phase ? t('This phase has no agents.') : t('This workflow has no phases.')
  }
  // `agent === selected` can compare by identity, because both come from the same merge result.
  // The `key` on the detail remounts it for another agent, so none of its local state carries
  // over.
  return (
    <div className="@container flex min-h-0 flex-1 flex-col gap-2 p-3">
      <div className="flex flex-wrap items-center justify-between gap-2 empty:hidden">
        {phase && (
          <SegmentedTabs
            transparent
            shape="rounded"
            className="max-w-full overflow-x-auto"
            ariaLabel={t('Phases')}
            tabs={phases.map(({ title }) => ({ id: title, label: title }))}
            active={phase.title}
            onChange={(title) => choose({ phase: title })}
          />
        )}
        {run && <RunTotals run={run} />}
      </div>
      {error && (
        <p role="alert" className="flex items-center gap-1.5 text-xs text-danger">
          <CircleAlert aria-hidden className="size-3.5 shrink-0" />
          {error}
        </p>
      )}
      <div className="flex min-h-0 flex-1 flex-col gap-3 @xl:grid @xl:grid-cols-[minmax(0,1fr)_minmax(0,1.4fr)] @xl:grid-rows-1">
        {listed.length === 0 ? (
          <p className="px-2 text-muted">{emptyHint()}</p>
        ) : (
          <ul aria-label={t('Agents')} className="flex shrink-0 flex-col overflow-y-auto @max-xl:max-h-2/5">
            {listed.map((agent) => (
              <ThreadDockListItem
                key={agent.agentId}
                title={agent.label}
                isActive={agent === selected}
                isDone={agent !== selected && hasFinished(agent)}
                onClick={() => select(agent)}
              >
                <WorkflowAgentStateIcon state={agent.state} />
                <span className="min-w-0 flex-1 truncate font-mono text-xs">{labelWithoutPhase(agent)}</span>
                <span
                  className={`max-w-3/5 truncate text-2xs tabular-nums ${agent === selected ? '' : 'text-muted'}`}
                >
                  {agentFacts(agent, agent.model && modelDisplayName(agent.model))}
                </span>
              </ThreadDockListItem>
            ))}
          </ul>
        )}
        {selected ? (
          <WorkflowAgentDetail
            key={selected.agentId}
            agent={selected}
            transcriptDir={transcriptDir}
            location={projectLocation}
          />
        ) : (
          <p className="text-muted @max-xl:hidden">{t('Choose an agent to see its work.')}</p>
        )}
      </div>
      {phase && unphasedAgents.length > 0 && (
        <div className="flex flex-wrap items-center gap-1 border-t border-dashed border-border pt-2 text-xs text-muted">
          {t('Not part of a phase:')}
          {unphasedAgents.map((agent) => (
            <Button key={agent.agentId} size="sm" variant="ghost" onPress={() => select(agent)}>
              <WorkflowAgentStateIcon state={agent.state} />
              <span className="font-mono">{agent.label}</span>
            </Button>
          ))}
        </div>
      )}
    </div>
  )
}

/**
 * Shows the summary, the status, both with a dot between them, or neither, depending on what the
 * run's record contains.
 */
function RunTotals({ run }: { run: WorkflowRun }) {
  const { status, agentCount, durationMs, totalTokens, totalToolCalls } = run
  // Zeros count as missing. `Boolean` matters here, because React would print a bare 0 left over
  // from `&&`.
  const hasTotals = Boolean(agentCount || durationMs || totalTokens || totalToolCalls)
  // `words` and `tones` are both indexed by the status, so a new status needs an entry in each.
  const words = {
    running: t('Running'),
    completed: t('Done'),
    failed: t('Failed'),
    cancelled: t('Cancelled'),
  }
  // 'completed' adds no class and so keeps the muted colour of the paragraph.
  const tones = { running: 'text-foreground', completed: '', failed: 'text-danger', cancelled: 'text-danger' }
  return (
    <p className="text-xs text-muted">
      {hasTotals && <WorkflowRunSummary run={run} live={false} />}
      {hasTotals && status && ' · '}
      {status && <span className={tones[status]}>{words[status]}</span>}
    </p>
  )
}
