/*
 * Draws a card from a workflow's plan and the agent's progress. The plan supplies the description,
 * the numbered phases and the run id, while the progress supplies the small status line. Each part
 * is left out on its own when its data is missing.
 */
import { PixelLoader } from '../../../frame/controls/PixelLoader.tsx'
import { t } from '../../../frame/text/t.ts'
import type { WorkflowView } from '../../../state/conversation/projection/workflow/workflowRunView.ts'
import type { SubAgentProgress } from '../../../timeline/rows/subAgentRun/subAgentProgress.ts'

type Props = { workflow: WorkflowView; progress: SubAgentProgress; isRunning: boolean }

/**
 * Shows a workflow's plan if the run itself can't be read, because the agent hasn't reported where the run is
 * stored.
 */
export function WorkflowHeaderCard({ workflow: { description, phases, runId }, progress, isRunning }: Props) {
  // Progress doesn't count here: with no phases, description or run id, a `stepCount` of 3 still
  // renders nothing.
  if (phases.length === 0 && !description && !runId) return null
  // `progress.description` isn't destructured because the workflow's `description` already has
  // that name. The status line prefers `lastToolName` to it.
  const { lastToolName, stepCount } = progress
  // Phase titles are the React keys, so they have to differ within a plan.
  return (
    <div className="mx-auto w-full max-w-conversation px-4 pb-2">
      <div className="flex flex-col gap-2 rounded-md bg-default-soft p-3">
        {description && <p>{description}</p>}
        <ol className="list-inside list-decimal empty:hidden">
          {phases.map(({ title, detail }) => (
            <li key={title}>
              {title} <span className="text-muted">{detail}</span>
            </li>
          ))}
        </ol>
        {(progress.description ?? stepCount) !== undefined && (
          <p className="flex items-center gap-2 text-xs text-muted">
            {isRunning && <PixelLoader size="xs" />}
            <span className="truncate">{lastToolName ?? progress.description}</span>
            <span className="shrink-0">
              {stepCount && t('{count, plural, one {# step} other {# steps}}', { count: stepCount })}
            </span>
          </p>
        )}
        {runId && <p className="truncate font-mono text-xs text-muted">{t('Run {runId}', { runId })}</p>}
      </div>
    </div>
  )
}
