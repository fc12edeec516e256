/*
 * Renders the runs of the selected workflow, or a placeholder if there is no workflow to show. The
 * data and the functions that change it come in through `data`, and the components here keep no
 * state of their own: they pass these functions on to the buttons and the run list. `dispatch` and
 * `readOnlyReason` come from the parent and decide what is offered for starting and changing runs.
 * The compact layout moves the refresh and start buttons into a floating bar at the bottom.
 */
import { Play, RefreshCw, Workflow } from 'lucide-react'
import type { ReactNode } from 'react'
import type { ActionsWorkflow } from '../../contracts/records/git/actionsRun.ts'
import { Button } from '../../frame/controls/Button.tsx'
import { CenteredLoader } from '../../frame/controls/CenteredLoader.tsx'
import { EmptyState } from '../../frame/controls/EmptyState.tsx'
import { FormError } from '../../frame/controls/FormError.tsx'
import { IconButton } from '../../frame/controls/IconButton.tsx'
import { t } from '../../frame/text/t.ts'
import { useCompactLayout } from '../../runtime/values/viewport.ts'
import { MobileCircleButton } from '../../shell/phone/pageSlots.tsx'
import { ActionsRunList } from './ActionsRunList.tsx'
import { NoWorkflows } from './NoWorkflows.tsx'
import type { GitHubActionsData } from './useGitHubActionsData.ts'

type Props = {
  data: GitHubActionsData
  /** The button and the form that start the workflow, if it can be started. */
  dispatch: ReactNode
  /** Why this device may not start, cancel or delete runs. Undefined if it may. */
  readOnlyReason: string | undefined
  onSelectRun: (runId: number) => void
}

/** The selected workflow with its runs, or the reason why there is none. */
export function WorkflowRuns(props: Props) {
  const { data } = props
  // The order of the checks below matters. `isFindingRun` comes before the empty list, so that a
  // link to a run shows a loader and not a request to choose a workflow. An error is shown on top
  // only if there are workflows, because `NoWorkflows` shows it otherwise.
  const { activeProjects, selectedWorkflow, workflows, loadError } = data
  return (
    <>
      {loadError && workflows.length > 0 && (
        <div className="px-6 pt-4">
          <FormError text={loadError} />
        </div>
      )}
      {activeProjects.length === 0 ? (
        <NoProjects />
      ) : selectedWorkflow ? (
        <RunsOfWorkflow {...props} workflow={selectedWorkflow} />
      ) : data.isFindingRun ? (
        <CenteredLoader />
      ) : workflows.length === 0 ? (
        <NoWorkflows data={data} />
      ) : (
        <EmptyState icon={Workflow} title={t('Choose a workflow to see its runs.')} />
      )}
    </>
  )
}

export const NoProjects = () => <EmptyState icon={Workflow} title={t('Add a project to see its CI runs.')} />

/**
 * The place of the start button has three cases. `dispatch` is shown if there is one. Without it,
 * a disabled button is shown until the definition is there, since only then can the page say why
 * there is nothing to start. After that, a text gives the read-only reason or says that the
 * workflow can't be run manually.
 */
function RunsOfWorkflow(props: Props & { workflow: ActionsWorkflow }) {
  const { data, workflow, dispatch, readOnlyReason, onSelectRun } = props
  // The compact layout also leaves out the workflow's name, and adds padding at the bottom so that
  // the last runs can be scrolled clear of the floating buttons.
  const isCompact = useCompactLayout()
  // An empty `runs` can also mean that nothing was read yet, so the count is a dash until
  // `areRunsKnown` is true. With 50 runs and older ones to request it reads `50+`, with 12 and no
  // older ones `12 runs`.
  const { definition, runs, loadingRuns } = data
  // Spins only while runs that are already shown are read again. During a first load, the list
  // gets `isLoading` instead.
  const refreshIcon = (
    <RefreshCw className={loadingRuns && runs.length > 0 ? 'motion-safe:animate-spin' : ''} />
  )
  // If the first read fails, neither `areRunsKnown` nor `loadingRuns` is true and the list is left
  // out, so that it doesn't look like a workflow without runs. `showOlderRuns` is both the
  // condition for its button and the handler. The floating bar lets presses through between its
  // buttons, so that the runs beneath stay usable.
  return (
    <div
      className={`flex min-h-0 flex-1 flex-col gap-5 overflow-y-auto [scrollbar-gutter:stable] ${isCompact ? 'px-2 pt-3 pb-24' : 'p-6'}`}
    >
      <header className={`flex gap-x-4 gap-y-1 ${isCompact ? 'flex-col px-3' : 'items-start'}`}>
        <div className="min-w-0 flex-1">
          {!isCompact && <h1 className="truncate text-lg font-semibold">{workflow.name}</h1>}
          <p className="font-mono text-xs wrap-anywhere text-muted">
            {workflow.path}
            {definition && definition.triggers.length > 0 && (
              <> · {t('On {triggers}', { triggers: definition.triggers.join(', ') })}</>
            )}
          </p>
        </div>
        {!isCompact &&
          (dispatch ||
            (!definition && (
              <Button isDisabled>
                <Play /> {t('Run workflow')}
              </Button>
            )))}
        {!dispatch && definition && (
          <p className="shrink-0 text-xs text-muted">{readOnlyReason ?? t("Can't be run manually")}</p>
        )}
      </header>
      <section aria-label={t('Runs')} className="flex min-h-0 flex-1 flex-col gap-2">
        <div className={`flex items-center gap-2 ${isCompact ? 'px-3' : ''}`}>
          <div className="flex-1">
            <h2 className="text-sm font-semibold">{t('Runs')}</h2>
            <p className="text-xs text-muted tabular-nums">
              {!data.areRunsKnown
                ? '—'
                : data.showOlderRuns
                  ? `${runs.length}+`
                  : t('{count, plural, one {# run} other {# runs}}', { count: runs.length })}
            </p>
          </div>
          {!isCompact && (
            <IconButton label={t('Refresh runs')} isDisabled={loadingRuns} onPress={data.refreshRuns}>
              {refreshIcon}
            </IconButton>
          )}
        </div>
        {(data.areRunsKnown || loadingRuns) && (
          <ActionsRunList
            runs={runs}
            selectedRunId={data.selectedRunId}
            isLoading={loadingRuns}
            pendingRunId={data.pendingRunId}
            isReadOnly={readOnlyReason !== undefined}
            onSelect={onSelectRun}
            onRerun={data.rerunWorkflow}
            onCancel={data.cancelWorkflow}
            onDelete={data.setDeleteRun}
          />
        )}
        {data.showOlderRuns && (
          <Button
            variant="secondary"
            className="shrink-0 self-center"
            isPending={loadingRuns}
            onPress={data.showOlderRuns}
          >
            {t('Show older runs')}
          </Button>
        )}
      </section>
      {isCompact && (
        <div
          data-keep-clear-of-toasts
          className="pointer-events-none absolute inset-x-3 bottom-[max(0.75rem,env(safe-area-inset-bottom))] z-10 flex justify-between *:pointer-events-auto"
        >
          <MobileCircleButton
            className="quorvane-floating-chrome"
            aria-label={t('Refresh runs')}
            isDisabled={loadingRuns}
            onPress={data.refreshRuns}
          >
            {refreshIcon}
          </MobileCircleButton>
          {dispatch ||
            (!definition && (
              <MobileCircleButton
                isDisabled
                className="quorvane-floating-chrome"
                aria-label={t('Run workflow')}
              >
                <Play />
              </MobileCircleButton>
            ))}
        </div>
      )}
    </div>
  )
}
