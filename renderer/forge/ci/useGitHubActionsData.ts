import { useEffect, useEffectEvent, useState } from 'react'
import { useShallow } from 'zustand/shallow'
import type { ProcedurePayload } from '../../contracts/procedures/catalogue.ts'
import type { ActionsRun } from '../../contracts/records/git/actionsRun.ts'
import { isHomeProject, type Project } from '../../contracts/records/projects/project.ts'
import { t } from '../../frame/text/t.ts'
import { showFailure } from '../../frame/toast/showFailure.ts'
import { toast } from '../../frame/toast/toast.ts'
import { translateErrorMessage } from '../../frame/text/describeError.ts'
import { useLoaded } from '../../frame/util/useLoaded.ts'
import { useOnlineGeneration } from '../../remote/servers/useOnlineGeneration.ts'
import { callHost } from '../../runtime/bridge.ts'
import { useSidebarUiStore } from '../../sidebar/useSidebarUiStore.ts'
import { useAppStore } from '../../state/app/store.ts'
import { useActiveWorkspaceProjectFilter } from '../../state/selectors/workspaces.ts'
import { isOutcomeUncertainError } from '../../threads/actions/outcomes/isOutcomeUncertainError.ts'
import { chooseWorkflow } from './chooseWorkflow.ts'
import { accountKey, ciCaches, ciKey } from './ciCaches.ts'
import { isRunCompleted } from './runState.ts'

const RUNS_AT_FIRST = 50
/** The most runs that the forge returns for a list. */
const MOST_RUNS = 1000
const POLL_MS = 5000
const START_POLL_MS = 2000
const MAX_START_WAIT_MS = 30_000
/**
 * How far the forge's clock may be behind the local one. Because of that, a new run can seem older than the
 * user's request for it.
 */
const CLOCK_TOLERANCE_MS = 5000

export type GitHubActionsData = ReturnType<typeof useGitHubActionsData>

/**
 * What the user has selected, and which actions are running. `scope` identifies the project, run and account
 * to which this belongs. When it changes, everything here is reset.
 */
type Choices = {
  scope: string
  workflowId?: number | undefined
  runId?: number | undefined
  /** How many runs to list, once the user has asked for older ones. */
  more?: { workflowId: number; limit: number } | undefined
  ref?: string | undefined
  doomedRun?: ActionsRun | undefined
  pendingRunId?: number | undefined
  isDispatching?: boolean
  started?: Started | undefined
}

/**
 * A run that was requested, but isn't in the forge's list yet. `again` is the earlier run if the user
 * restarted one.
 */
type Started = { at: number; again?: ActionsRun }

const NOT_PINNED: readonly number[] = []

/**
 * Returns the CI workflows and runs of a project, and functions to start, restart, cancel and delete runs.
 */
export function useGitHubActionsData(target: { projectId?: string | undefined; runId?: number | undefined }) {
  const isInWorkspace = useActiveWorkspaceProjectFilter()
  const activeProjects = useAppStore(
    useShallow(({ projects }) =>
      // Include the project that a link leads to, even if the active workspace hides it.
      projects.filter(
        (one) => !one.disabled && !isHomeProject(one) && (isInWorkspace(one) || one.id === target.projectId),
      ),
    ),
  )
  const project = activeProjects.find(({ id }) => id === target.projectId) ?? activeProjects[0]
  const account = project?.ghAccount
  const pinned = useSidebarUiStore((state) => state.pinnedGitHubWorkflows[project?.id ?? ''] ?? NOT_PINNED)
  const togglePinned = useSidebarUiStore((state) => state.togglePinnedGitHubWorkflow)

  const scope = ciKey(project?.id ?? '', target.runId ?? '', account ? accountKey(account) : '')
  const [kept, setKept] = useState<Choices>()
  const [versions, setVersions] = useState({ workflows: 0, runs: 0, run: 0 })
  const initial: Choices = { scope, runId: target.runId }
  const choices = kept?.scope === scope ? kept : initial
  const choose = (change: Partial<Choices>) =>
    setKept((before) => ({ ...(before?.scope === scope ? before : initial), ...change }))
  /**
   * Changes the user's selections after an `await`. Does nothing if the page shows another project, run or
   * account by then.
   */
  const amend = (change: Partial<Choices>) =>
    setKept((before) => (before?.scope === scope ? { ...before, ...change } : before))
  const reload = (...names: (keyof typeof versions)[]) =>
    setVersions((before) => ({
      ...before,
      ...Object.fromEntries(names.map((name) => [name, before[name] + 1])),
    }))

  // The answers may come from different accounts if the project has no fixed one, so don't cache them then.
  const cacheOf = <Name extends keyof typeof ciCaches>(name: Name) => (account ? ciCaches[name] : undefined)
  const projectKey = project && ciKey(project.id, account ? accountKey(account) : '')
  const inProject = () => projectPayload(project!)
  // Read again after a reconnect, because nothing could be loaded while the host was unreachable.
  const connection = useOnlineGeneration(project?.remoteServerId)
  const versionOf = (name: keyof typeof versions) => `${versions[name]} ${connection}`

  const accounts = useLoaded(
    project?.id,
    async () => (await callHost('ghListAccounts', { runtime: project!.location })).accounts,
    { version: connection },
  )
  const [resolvedAccount, setResolvedAccount] = useState<{
    projectKey: string
    login: string
    host: string
  }>()
  const workflows = useLoaded(
    projectKey,
    async () => {
      const answer = await callHost('ghListWorkflows', inProject())
      if (answer.account) setResolvedAccount({ projectKey: projectKey!, ...answer.account })
      return answer.workflows.filter(({ state }) => state.toLowerCase() === 'active')
    },
    { version: versionOf('workflows'), shared: cacheOf('workflows') },
  )
  const { runId } = choices
  const run = useLoaded(
    projectKey && runId !== undefined && ciKey(projectKey, 'run', runId),
    async () => (await callHost('ghGetWorkflowRun', { ...inProject(), runId: runId! })).run,
    { version: versionOf('run') },
  )

  const listed = workflows.value ?? []
  const isListed = (id: number | undefined) => listed.some((one) => one.id === id)
  const picked = workflows.isLoading || isListed(choices.workflowId) ? choices.workflowId : undefined
  // A link can open a run without naming its workflow. Wait until the workflow is known, instead of loading
  // the runs of the default one.
  const isFindingRun = runId !== undefined && picked === undefined && run.isLoading && !run.value
  const workflowId = isFindingRun
    ? undefined
    : (run.value?.workflowId ?? picked ?? chooseWorkflow(listed, pinned)?.id)

  const workflowKey = projectKey && workflowId !== undefined ? ciKey(projectKey, workflowId) : undefined
  const limit = choices.more && choices.more.workflowId === workflowId ? choices.more.limit : RUNS_AT_FIRST
  const runs = useLoaded(
    workflowKey,
    async () =>
      (await callHost('ghListWorkflowRuns', { ...inProject(), workflowId: workflowId!, limit })).runs,
    { version: [versionOf('runs'), limit], shared: cacheOf('runs') },
  )
  const { ref } = choices
  const definition = useLoaded(
    workflowKey && ciKey(workflowKey, ref ?? ''),
    async () => {
      const request = { ...inProject(), workflowId: workflowId!, ...(ref && { ref }) }
      return (await callHost('ghGetWorkflowDefinition', request)).definition
    },
    { version: versionOf('workflows'), shared: cacheOf('definitions') },
  )

  const [deleted, setDeleted] = useState<readonly number[]>([])
  const shownRuns = (runs.value ?? []).filter(({ id }) => !deleted.includes(id))
  const selectedRun = run.value ?? shownRuns.find(({ id }) => id === runId)
  const { started } = choices
  const allRuns = selectedRun ? [...shownRuns, selectedRun] : shownRuns
  const isAwaited = started !== undefined && !allRuns.some((one) => isStartOf(one, started))
  const isUnfinished = allRuns.some((one) => !isRunCompleted(one))

  const poll = useEffectEvent(() => {
    if (started && Date.now() - started.at >= MAX_START_WAIT_MS) choose({ started: undefined })
    reload('runs', 'run')
  })
  // Start the timer for the next poll only after the last answer. Otherwise, a slow forge would get a new
  // request before it has answered.
  const isSettled = workflowKey !== undefined && !runs.isLoading && !run.isLoading
  useEffect(() => {
    if (!isSettled || !(isUnfinished || isAwaited)) return undefined
    const timer = setTimeout(() => poll(), isAwaited ? START_POLL_MS : POLL_MS)
    return () => clearTimeout(timer)
  }, [isSettled, isUnfinished, isAwaited, workflowKey, versions])

  /** Runs an action on a run. Does nothing while another action is running, even on another run. */
  async function act(one: ActionsRun, work: () => Promise<unknown>, done: string): Promise<boolean> {
    if (!project || choices.pendingRunId !== undefined) return false
    choose({ pendingRunId: one.id })
    try {
      await work()
      toast.success(done)
      return true
    } catch (error) {
      showFailure(error)
      return false
    } finally {
      amend({ pendingRunId: undefined })
    }
  }

  async function dispatchWorkflow(onRef: string, inputs: Record<string, string>): Promise<boolean> {
    if (!project || workflowId === undefined || choices.isDispatching) return false
    choose({ isDispatching: true })
    try {
      await callHost('ghDispatchWorkflow', { ...inProject(), workflowId, ref: onRef, inputs })
    } catch (error) {
      // Despite the error, the forge may have started the workflow. Reload the runs, so that the user sees
      // this before trying again.
      if (isOutcomeUncertainError(error)) {
        amend({ started: { at: Date.now() } })
        reload('runs')
      }
      showFailure(error)
      return false
    } finally {
      amend({ isDispatching: false })
    }
    amend({ started: { at: Date.now() } })
    reload('runs')
    toast.success(t('Run requested'))
    return true
  }

  async function rerunWorkflow(one: ActionsRun, failedOnly: boolean): Promise<void> {
    const done = failedOnly ? t('Running the failed jobs again') : t('Running all jobs again')
    const request = { ...inProject(), runId: one.id, failedOnly }
    if (!(await act(one, () => callHost('ghRerunWorkflowRun', request), done))) return
    amend({ started: { at: Date.now(), again: one } })
    reload('runs', 'run')
  }

  async function cancelWorkflow(one: ActionsRun): Promise<void> {
    const request = { ...inProject(), runId: one.id }
    if (await act(one, () => callHost('ghCancelWorkflowRun', request), t('Cancelling the run')))
      reload('runs', 'run')
  }

  async function confirmDeleteRun(): Promise<void> {
    const doomed = choices.doomedRun
    if (!doomed) return
    const request = { ...inProject(), runId: doomed.id }
    if (!(await act(doomed, () => callHost('ghDeleteWorkflowRun', request), t('Run deleted')))) return
    runs.change((held) => held.filter(({ id }) => id !== doomed.id))
    // Remember the deleted run, because a list that was requested earlier may still contain it.
    setDeleted((before) => [...before, doomed.id])
    amend({ doomedRun: undefined, ...(runId === doomed.id && { runId: undefined, workflowId }) })
  }

  return {
    activeProjects,
    selectedProject: project,
    accounts: accounts.value ?? [],
    shownAccount:
      account ??
      (resolvedAccount?.projectKey === projectKey ? resolvedAccount : undefined) ??
      (accounts.value?.length === 1 ? accounts.value[0] : undefined),
    loadError: textOf(workflows.error ?? runs.error ?? run.error ?? (ref ? undefined : definition.error)),

    workflows: listed,
    pinned,
    loadingWorkflows: workflows.isLoading,
    selectedWorkflow: listed.find(({ id }) => id === workflowId),
    selectedWorkflowId: workflowId,
    definition: definition.value,
    loadingDefinition: definition.isLoading,
    /** Why the workflow's inputs couldn't be read from the selected branch. */
    definitionError: definition.value ? undefined : textOf(definition.error),
    definitionRef: ref,
    runs: shownRuns,
    /** False before the first successful answer: an empty list doesn't mean that there are no runs. */
    areRunsKnown: runs.value !== undefined,
    loadingRuns: runs.isLoading,
    showOlderRuns:
      workflowId !== undefined && (runs.value?.length ?? 0) >= limit && limit < MOST_RUNS
        ? () => choose({ more: { workflowId, limit: limit + 100 } })
        : undefined,
    selectedRun,
    selectedRunId: runId,
    loadingRun: run.isLoading,
    /**
     * Why the selected run's jobs couldn't be loaded. The run itself may still be shown, because the list
     * contains it.
     */
    runError: run.value ? undefined : textOf(run.error),
    isFindingRun,
    pendingRunId: choices.pendingRunId,
    isDispatching: choices.isDispatching ?? false,
    doomedRun: choices.doomedRun,

    selectWorkflow: (id: number) =>
      choose({ workflowId: id, runId: undefined, ref: id === workflowId ? ref : undefined }),
    /**
     * Selects a run. Also stores the current workflow as selected, so that the list still shows its runs
     * after this run is closed.
     */
    selectRun: (id: number | undefined) => choose({ runId: id, workflowId }),
    /**
     * Pins or unpins a workflow. The page shows the first pinned workflow by default, so keep the current one
     * selected explicitly.
     */
    togglePin(id: number): void {
      if (!project) return
      choose({ workflowId })
      togglePinned(project.id, id)
    },
    /** Undefined selects the default branch. */
    selectDefinitionRef(next: string | undefined): void {
      if (next !== ref && definition.value?.ref !== next) choose({ ref: next })
    },
    refresh: () => reload('workflows', 'runs', 'run'),
    /**
     * Reloads the runs. If the workflows or their inputs couldn't be loaded, retries that, too, because the
     * page shows that error above the runs.
     */
    refreshRuns: () => (workflows.error || definition.error ? reload('workflows', 'runs') : reload('runs')),
    refreshRun: () => reload('run'),
    dispatchWorkflow,
    rerunWorkflow,
    cancelWorkflow,
    setDeleteRun: (doomed: ActionsRun | undefined) => choose({ doomedRun: doomed }),
    confirmDeleteRun,
  }
}

const textOf = (error: unknown) => (error === undefined ? undefined : translateErrorMessage(error))

function projectPayload({ location, ghAccount }: Project): ProcedurePayload<'ghListWorkflows'> {
  return { projectLocation: location, ...(ghAccount && { ghAccount }) }
}

function isStartOf({ id, attempt, event, createdAt }: ActionsRun, { at, again }: Started): boolean {
  if (again) return id === again.id && attempt > again.attempt
  return (
    event === 'workflow_dispatch' &&
    createdAt !== undefined &&
    Date.parse(createdAt) >= at - CLOCK_TOLERANCE_MS
  )
}
