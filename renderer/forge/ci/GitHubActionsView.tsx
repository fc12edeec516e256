/*
 * Puts the CI page together: the sidebar, the runs and the panel of one run side by side, or one
 * page at a time in the compact layout. The data hook holds the selected workflow, run and branch.
 * CiPage adds the state of the view: the current phone page and the workflow whose start form is
 * wanted. Whether that form is open is derived from both, so a new selection or a late refusal
 * closes it. Handlers change the selection first through the data hook, and the layout follows
 * from it.
 */
import { Play, RefreshCw, Workflow } from 'lucide-react'
import { useEffect, useEffectEvent, useState } from 'react'
import type { ActionsRun } from '../../contracts/records/git/actionsRun.ts'
import type { Project } from '../../contracts/records/projects/project.ts'
import { ConfirmDialog } from '../../frame/controls/ConfirmDialog.tsx'
import { EmptyState } from '../../frame/controls/EmptyState.tsx'
import { FormError } from '../../frame/controls/FormError.tsx'
import { IconButton } from '../../frame/controls/IconButton.tsx'
import { t } from '../../frame/text/t.ts'
import { toast } from '../../frame/toast/toast.ts'
import { useReadOnlyReason } from '../../projects/machines/useHostRight.ts'
import { useCompactLayout } from '../../runtime/values/viewport.ts'
import { useCloseOnEscape } from '../../shell/overlays/useCloseOnEscape.ts'
import { PageLayout } from '../../shell/frame/PageLayout.tsx'
import { useInnerPage } from '../../shell/phone/innerPages.ts'
import { MobileCircleButton } from '../../shell/phone/pageSlots.tsx'
import { useAppStore } from '../../state/app/store.ts'
import { ActionsRunDetail } from './ActionsRunDetail.tsx'
import { CiProjectMenu } from './CiProjectMenu.tsx'
import { CiWorkflowList } from './CiWorkflowList.tsx'
import { CiWorkflowSidebar } from './CiWorkflowSidebar.tsx'
import { type CiProjectSwitch, useCiProjectSwitch } from './useCiProjectSwitch.ts'
import { typedDispatch } from './typedDispatch.ts'
import { type GitHubActionsData, useGitHubActionsData } from './useGitHubActionsData.ts'
import { WorkflowDispatchDialog } from './WorkflowDispatchDialog.tsx'
import { NoProjects, WorkflowRuns } from './WorkflowRuns.tsx'

type Props = { projectId?: string; runId?: string; onClose: () => void }

/** How long the panel with a CI run takes to close. It keeps showing the run until then. */
const CLOSING_MS = 200

/**
 * Shows the CI workflows of a project, the runs of a workflow, and one run. On a phone, each has a separate
 * page.
 */
export function GitHubActionsView({ projectId, runId, onClose }: Props) {
  // A missing or non-numeric id becomes NaN and then undefined, so "42" gives 42 and "abc" gives
  // undefined. The flag startsOnRun goes by whether a runId was passed, not by this number.
  const data = useGitHubActionsData({ projectId, runId: Number(runId) || undefined })
  const { selectedProject } = data
  const props = { data, startsOnRun: runId !== undefined, onClose }
  // The hooks that switch between projects require a project, so they are in a component that is only
  // rendered if there is one.
  return selectedProject ? (
    <WithSwitch {...props} key={`${selectedProject.id}:${runId ?? ''}`} selectedProject={selectedProject} />
  ) : (
    <CiPage {...props} projectSwitch={undefined} />
  )
}

/**
 * The depth of each phone page, reported to the shell as the level of the inner page. The keys
 * also serve as the type of a page name.
 */
const LEVELS = { workflows: 0, runs: 1, run: 2 }

type PageProps = { data: GitHubActionsData; startsOnRun: boolean; onClose: () => void }

/**
 * The parent's key contains the project and the run id. Opening another project or run therefore
 * mounts CiPage anew, and its phone page, form state and draft start fresh.
 */
function WithSwitch({ selectedProject, ...props }: PageProps & { selectedProject: Project }) {
  // Switching goes through the app store, which opens the page for the other project. getState
  // reads the action without subscribing this component to the store.
  const select = (id: string) => useAppStore.getState().openGitHubActions(id)
  const projectSwitch = useCiProjectSwitch(props.data.activeProjects, selectedProject, select)
  return <CiPage {...props} projectSwitch={projectSwitch} />
}

function CiPage({
  data,
  startsOnRun,
  projectSwitch,
  onClose,
}: PageProps & { projectSwitch: CiProjectSwitch | undefined }) {
  const isCompact = useCompactLayout()
  const formPlace = data.selectedProject?.id
  // Read once on mount, so a later change to the stored draft doesn't alter what is restored. A
  // view that opens on a run ignores the draft.
  const [typed] = useState(() => (startsOnRun ? undefined : typedDispatch.read(formPlace)))
  const [wantedPage, setPhonePage] = useState<keyof typeof LEVELS>(
    startsOnRun ? 'run' : typed ? 'runs' : 'workflows',
  )
  // After a run is deleted on its own page, go back to the list of runs.
  const phonePage = wantedPage === 'run' && data.selectedRunId === undefined ? 'runs' : wantedPage
  // The id of the workflow whose start form is wanted. An id and not a flag, so that the form
  // can't open for a workflow other than the one it was requested for.
  const [dispatchId, setDispatchId] = useState(typed?.workflowId)
  // Hands the draft's workflow and branch to the data hook, which keeps the selection. Being an
  // effect event, it doesn't have to be a dependency of the effect that calls it.
  const restoreChoice = useEffectEvent(() => {
    if (!typed) return
    data.selectWorkflow(typed.workflowId)
    data.selectDefinitionRef(typed.ref)
  })
  // The empty dependencies tie this to mounting. Running it again later would replace what the
  // user has selected since.
  useEffect(() => restoreChoice(), [])
  // Escape works in two steps: it first closes the open run, and the next press closes the view.
  // The compact layout passes no handler.
  const escapeRef = useCloseOnEscape(
    isCompact ? undefined : data.selectedRun ? () => data.selectRun(undefined) : onClose,
  )
  const { selectedProject, selectedWorkflow, selectedRun, definition, loadingDefinition } = data
  const readOnlyReason = useReadOnlyReason(selectedProject?.remoteServerId)
  // Outlives selectedRun by the closing time. The panel takes its content from shownRun, but its
  // open state from selectedRun, so it doesn't go blank while it slides shut.
  const shownRun = useLastRun(selectedRun)

  // The comparison with false matters: a definition that isn't there gives undefined, which must
  // not count as a refusal.
  const isUnstartable = !loadingDefinition && definition?.dispatchable === false
  // Close the form for starting the workflow if it doesn't support manual runs. If the user has selected a
  // branch, keep the form open, because another branch may support them.
  const isRefused = isUnstartable && data.definitionRef === undefined
  // The order matters. A loaded definition without manual runs comes first, then loading hides any
  // error, and after that the load error is shown.
  const refProblem = isUnstartable
    ? t("This workflow can't be run manually on this branch. Choose another branch.")
    : loadingDefinition
      ? undefined
      : data.definitionError
  // The form is open if it was requested for the selected workflow and hasn't been refused. With
  // dispatchId 7 and workflow 9 selected, it stays closed.
  const isDispatchOpen = dispatchId !== undefined && dispatchId === data.selectedWorkflowId && !isRefused
  // On a phone, the reason why the workflow can't be started is only visible on the next page, so show it as
  // a toast.
  const tellRefusal = () => {
    if (isCompact) toast.info(selectedWorkflow?.name, { description: t("Can't be run manually") })
  }
  const tellLateRefusal = useEffectEvent(tellRefusal)
  // A refusal may become known after the form was requested, when the definition arrives. The id
  // is still set then, which tells this case from a workflow that the user is merely looking at.
  const isTakenBack = isRefused && dispatchId === data.selectedWorkflowId
  // Depends on the flag alone, so the toast appears when the flag turns true and isn't repeated on
  // later renders.
  useEffect(() => {
    if (isTakenBack) tellLateRefusal()
  }, [isTakenBack])
  // The loaded definition belongs to the selected workflow, so a refusal can be told at once for
  // that one alone. Another workflow is selected first, and the effect above reports a refusal
  // after its definition has loaded.
  const requestDispatch = (id: number) => {
    if (readOnlyReason) return void toast.info(readOnlyReason)
    if (isRefused && id === data.selectedWorkflowId) return tellRefusal()
    if (id !== data.selectedWorkflowId) data.selectWorkflow(id)
    setDispatchId(id)
  }
  const selectWorkflow = (id: number) => {
    // Without this, an old request would live on: with dispatchId 7, selecting 9 and then 7 again
    // would reopen the form.
    setDispatchId(undefined)
    data.selectWorkflow(id)
    setPhonePage('runs')
  }
  const selectRun = (id: number) => {
    data.selectRun(id)
    // Also set in the wide layout, where it has no visible effect. If the window becomes compact,
    // the matching page is shown.
    setPhonePage('run')
  }
  const closeRun = () => data.selectRun(undefined)
  // Goes up one level: from the run to the runs, then to the workflows, and from there out of the
  // view. Leaving a run also deselects it.
  const goBack = () => {
    if (phonePage === 'workflows') return onClose()
    if (phonePage === 'run') closeRun()
    setPhonePage(phonePage === 'run' ? 'runs' : 'workflows')
  }
  // The wide layout reports level 0, as it has no inner pages to go back from.
  useInnerPage('githubActions', isCompact ? LEVELS[phonePage] : 0, goBack)

  const isReadOnly = readOnlyReason !== undefined
  // Without an argument, the compact layout adds a round button that opens the form. With null
  // there is no button, which suits the page of workflows, where a row's menu opens it. The dialog
  // is also rendered while the form is open but the definition isn't usable yet, so it can show
  // the loading state or the branch problem.
  const dispatchDialog = (trigger?: null) =>
    selectedProject &&
    selectedWorkflow &&
    (definition?.dispatchable || isDispatchOpen) && (
      <WorkflowDispatchDialog
        workflow={selectedWorkflow}
        definition={definition}
        projectId={selectedProject.id}
        isOpen={isDispatchOpen}
        onOpenChange={(isOpen) => {
          setDispatchId(isOpen ? selectedWorkflow.id : undefined)
          // Closing the form discards the draft, so it isn't restored the next time the view is
          // opened.
          if (!isOpen) typedDispatch.forget(formPlace)
          // Undoes the choice of a branch that led to a problem. A branch that works stays
          // selected after the form is closed.
          if (!isOpen && refProblem) data.selectDefinitionRef(undefined)
        }}
        isDefinitionLoading={!definition?.dispatchable}
        failure={
          data.definitionRef && refProblem ? { ref: data.definitionRef, error: refProblem } : undefined
        }
        isPending={data.isDispatching}
        onRefChange={data.selectDefinitionRef}
        onRun={data.dispatchWorkflow}
        trigger={
          trigger === null || !isCompact ? (
            trigger
          ) : (
            <MobileCircleButton
              variant="primary"
              aria-label={t('Run workflow')}
              onPress={() => setDispatchId(selectedWorkflow.id)}
            >
              <Play />
            </MobileCircleButton>
          )
        }
      />
    )

  // Undefined if there is no run to show, so the ?? fallbacks below apply. In the compact layout,
  // closing goes back a page as well as deselecting the run.
  const runDetail = shownRun && (
    <ActionsRunDetail
      run={shownRun}
      isLoading={data.loadingRun}
      error={data.runError}
      isPending={data.pendingRunId === shownRun.id}
      isReadOnly={isReadOnly}
      onClose={isCompact ? goBack : closeRun}
      onRefresh={data.refreshRun}
      onRerun={data.rerunWorkflow}
      onCancel={data.cancelWorkflow}
      onDelete={data.setDeleteRun}
    />
  )
  // False if the project is read-only, which React renders as nothing.
  const dispatch = !isReadOnly && dispatchDialog()
  const runs = (
    <WorkflowRuns data={data} dispatch={dispatch} readOnlyReason={readOnlyReason} onSelectRun={selectRun} />
  )
  // Functions, so that just the current page builds its elements. The runs are built beforehand
  // because the wide layout uses them too.
  const phonePages = {
    runs: () => runs,
    run: () => (
      <>
        <LoadError text={data.loadError} />
        {runDetail ?? (
          <EmptyState icon={Workflow} title={data.loadingRun ? t('Loading the run…') : t('Workflow run')} />
        )}
      </>
    ),
    // The load error is shown here if there are workflows to list. With an empty list, the data
    // goes to NoWorkflows instead. The floating project menu ignores pointer events outside its
    // pill, so the rows beside it can still be pressed.
    workflows: () => (
      <>
        {data.workflows.length > 0 && <LoadError text={data.loadError} />}
        <div className="min-h-0 flex-1 overflow-y-auto">
          {selectedProject ? (
            <CiWorkflowList data={data} onSelect={selectWorkflow} onRun={requestDispatch} />
          ) : (
            <NoProjects />
          )}
        </div>
        {isDispatchOpen && dispatchDialog(null)}
        {selectedProject && projectSwitch && (
          <div
            data-keep-clear-of-toasts
            className="pointer-events-none absolute inset-x-3 bottom-[max(0.75rem,env(safe-area-inset-bottom))] z-10 flex justify-center"
          >
            <div className="quorvane-floating-chrome pointer-events-auto max-w-full rounded-full px-1">
              <CiProjectMenu selectedProject={selectedProject} projectSwitch={projectSwitch} />
            </div>
          </div>
        )}
      </>
    ),
  }

  const title = t('CI runs')
  const phoneTitles = {
    workflows: t('Workflows'),
    runs: selectedWorkflow?.name ?? title,
    run: shownRun ? `#${shownRun.number}` : t('Workflow run'),
  }
  return (
    <>
      <PageLayout
        mobileNavigation
        title={title}
        compactTitle={phoneTitles[phonePage]}
        compactBackLabel={phonePage === 'workflows' ? t('Back to app') : t('Back')}
        onCompactBack={goBack}
        sidebarHeaderChildren={
          <IconButton
            label={t('Refresh all')}
            tooltipDelay={150}
            isDisabled={data.loadingWorkflows}
            onPress={data.refresh}
          >
            <RefreshCw className={data.loadingWorkflows ? 'motion-safe:animate-spin' : ''} />
          </IconButton>
        }
        sidebar={
          isCompact ? null : (
            <CiWorkflowSidebar
              data={data}
              projectSwitch={projectSwitch}
              onSelect={selectWorkflow}
              onRun={requestDispatch}
              onClose={onClose}
            />
          )
        }
        content={
          <div ref={escapeRef} className="relative flex h-full min-h-0 flex-col">
            {isCompact ? phonePages[phonePage]() : runs}
          </div>
        }
        rightPanel={isCompact ? undefined : (runDetail ?? <span />)}
        rightPanelOpen={!isCompact && selectedRun !== undefined}
        rightPanelPlacement="right"
        rightPanelResizeLabel={t('Resize the run panel')}
        onRequestClosePanels={closeRun}
      />
      {data.doomedRun && (
        <ConfirmDialog
          isOpen
          title={t('Delete this run?')}
          body={t('This deletes run #{number} and its logs on GitHub.', { number: data.doomedRun.number })}
          confirmLabel={t('Delete')}
          isPending={data.pendingRunId !== undefined}
          onConfirm={() => void data.confirmDeleteRun()}
          onClose={() => data.setDeleteRun(undefined)}
        />
      )}
    </>
  )
}

/**
 * Renders nothing for a missing or empty text, so no padding is left behind.
 */
const LoadError = ({ text }: { text: string | undefined }) =>
  text ? (
    <div className="px-4 pt-3">
      <FormError text={text} />
    </div>
  ) : null

/** Returns the selected run. After it is deselected, still returns it until the panel has closed. */
function useLastRun(run: ActionsRun | undefined): ActionsRun | undefined {
  const [last, setLast] = useState(run)
  // Setting state during render makes React render again at once, before the screen is updated.
  // The comparison stops this from looping.
  if (run && run !== last) setLast(run)
  // The cleanup cancels the timer if another run is selected within the 200 ms. Otherwise the old
  // timer would clear the run that was just stored.
  useEffect(() => {
    if (run) return undefined
    const timer = setTimeout(() => setLast(undefined), CLOSING_MS)
    return () => clearTimeout(timer)
  }, [run])
  // A selected run wins at once. The stored one is used while nothing is selected, until the timer
  // clears it.
  return run ?? last
}
