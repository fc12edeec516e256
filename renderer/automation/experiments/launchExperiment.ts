import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import type { Experiment, ExperimentCandidate } from '../../contracts/records/automation/experiment.ts'
import { locationAtPath } from '../../contracts/records/projects/location.ts'
import type { Project } from '../../contracts/records/projects/project.ts'
import type { PromptSegment } from '../../contracts/records/threads/promptSegment.ts'
import type { PresentationMode, ThreadConfig } from '../../contracts/records/threads/threadConfig.ts'
import { DEFAULT_TERMINAL_SIZE } from '../../contracts/wire/names.ts'
import { t } from '../../frame/text/t.ts'
import { showFailure } from '../../frame/toast/showFailure.ts'
import { callHost } from '../../runtime/bridge.ts'
import { definedOnly } from '../../runtime/client/apiPath.ts'
import { getManagedLoopbackHost } from '../../runtime/managed/loopbackHost.ts'
import { useAppStore } from '../../state/app/store.ts'
import { getProject, getThread } from '../../state/selectors/records.ts'
import { pinThread } from '../../state/threads/holds.ts'
import { makeThreadTitle } from '../../contracts/helpers/makeThreadTitle.ts'
import { readOrphanedTabs } from '../../terminal/shell/listedTabs.ts'
import { useShellTabStore } from '../../terminal/shell/useShellTabStore.ts'
import { captureProductEvent } from '../../threads/actions/analytics/trackThreadEvents.ts'
import { launchThread } from '../../threads/actions/launch/launchThread.ts'
import { isOutcomeUncertainError } from '../../threads/actions/outcomes/isOutcomeUncertainError.ts'
import { generateThreadTitle } from '../../threads/actions/titles/generateThreadTitle.ts'
import { watchProjectWorktrees } from '../../threads/actions/worktrees/watchProjectWorktrees.ts'
import { runWorktreeSetupScript } from '../../threads/actions/worktrees/worktreeSetup.ts'
import { getExperimentById, useExperimentsStore } from '../../state/app/useExperimentsStore.ts'
import { notConnectedError } from './AuthorityLink.ts'
import { candidateBranch, candidateName, fullName } from './candidateNames.ts'
import { candidateIds, deleteCandidateThreads, failThreads } from './candidateThreads.ts'
import { isRemoved, refreshProject } from './candidateWorktrees.ts'
import { isManagedExperimentOutcomeUncertain } from './errors.ts'
import { projectAgents } from './projectAgents.ts'
import { provideWorktrees } from './provideWorktrees.ts'
import { storeExperimentTitle } from './renameExperiment.ts'
import {
  commitManagedExperimentCreate,
  requireManagedExperimentAuthority,
} from './rootExperimentAuthority.ts'
import { inTurn } from './withExperimentOperation.ts'

export type ExperimentCandidateSpec = {
  agentKind: string
  agentInstanceId?: string | undefined
  agentLabel?: string | undefined
  config: ThreadConfig
  presentationMode?: PresentationMode | undefined
}

export type ExperimentLaunchRequest = {
  experimentId?: string
  projectId: string
  baseBranch: string
  prompt: string
  segments?: PromptSegment[] | undefined
  candidates: readonly ExperimentCandidateSpec[]
  /**
   * Returns the final parts of the prompt, such as uploaded files. Called after the request was validated,
   * before anything is created.
   */
  prepareSegments?: () => Promise<PromptSegment[]>
  /** Called only if all agents of the experiment were started. */
  onAccepted?: (experimentId: string) => Promise<void>
}

const MAX_PROMPT_LENGTH = 100_000

/**
 * Starts an experiment. Returns its id, even if its agents couldn't be started, or null if creating it
 * failed. Rejects only if a function that the caller has passed throws.
 */
export async function launchExperiment(request: ExperimentLaunchRequest): Promise<string | null> {
  const project = getProject(request.projectId)
  const baseCommit = project && (await checkRequest(project, request).catch(showFailure))
  if (!project || !baseCommit) return null
  const segments = (await request.prepareSegments?.()) ?? request.segments
  const experiment = describeExperiment(project, { ...request, segments }, baseCommit)

  // A discard of the experiment waits until this has finished. Otherwise, it would miss worktrees that are
  // still being created.
  const startedCount = await inTurn(experiment.id, async () => {
    if (!(await register(experiment, project, request.candidates))) return undefined
    useAppStore.getState().openExperiment(experiment.id, project.id)
    ignoreFailure(generateTitle(experiment, project)) // Fallback: the title made from the prompt.
    const placed = await provideWorktrees(experiment, project)
    const count = placed && (await startCandidates(experiment, project, placed))
    refreshProject(project)
    return count
  })
  if (startedCount === undefined) return null
  if (startedCount === experiment.candidates.length) await request.onAccepted?.(experiment.id)
  return experiment.id
}

/**
 * Continues to start an experiment whose window closed after the host had stored it. Resolves to true if all
 * its agents were started, by either window.
 */
export function resumeExperimentLaunch(experimentId: string): Promise<boolean> {
  return inTurn(experimentId, async () => {
    const experiment = getExperimentById(experimentId)
    const project = experiment && getProject(experiment.projectId)
    if (!experiment || !project) return false
    const left = experiment.candidates.filter((candidate) => !isRemoved(candidate))
    const known = left.flatMap(({ threadId, worktreePath }) =>
      worktreePath ? [[threadId, worktreePath] as const] : [],
    )
    const placed =
      known.length === left.length
        ? new Map(known)
        : await provideWorktrees({ ...experiment, candidates: left }, project)
    if (!placed) return false
    const ids = [...placed.keys()]
    const areAsked = await Promise.all(ids.map(hasPrompt))
    const askedIds = new Set(ids.filter((_id, index) => areAsked[index]))
    const count = await startCandidates(experiment, project, placed, askedIds)
    refreshProject(project)
    return count === experiment.candidates.length
  })
}

/**
 * Whether an agent of the experiment has received its prompt. Asks the host, because this window's copy may
 * be stale. A thread in a terminal has no history, so check whether its program has started.
 */
async function hasPrompt(threadId: string): Promise<boolean> {
  const host = getManagedLoopbackHost()
  if (!host) throw notConnectedError()
  const { thread, runtimeItems } = await host.client.threadHistory(threadId)
  return runtimeItems.length > 0 || (thread.presentationMode === 'terminal' && thread.status !== 'inactive')
}

/** Validates the request for an experiment. Returns the commit from which all its agents start. */
async function checkRequest(project: Project, { prompt, candidates, baseBranch }: ExperimentLaunchRequest) {
  const { length } = prompt.trim()
  if (project.remoteServerId) throw new Error(t('Experiments need a project on this desktop.'))
  if (length === 0 || candidates.length < 2)
    throw new Error(t('An experiment needs a prompt and at least two candidates.'))
  if (length > MAX_PROMPT_LENGTH) throw new Error(t('The prompt is too long for an experiment. Shorten it.'))
  await requireManagedExperimentAuthority()
  const { branches } = await callHost('gitListBranches', {
    projectLocation: project.location,
    includeRemote: false,
  })
  const commit = branches.find(({ name, isRemote }) => name === baseBranch && !isRemote)?.commit
  if (commit) return commit
  throw new Error(
    t(
      'An experiment starts from a local branch with at least one commit. Choose a branch other than {baseBranch}.',
      {
        baseBranch,
      },
    ),
  )
}

function describeExperiment(
  project: Project,
  request: ExperimentLaunchRequest,
  baseCommit: string,
): Experiment {
  const { experimentId: id = crypto.randomUUID(), baseBranch, segments } = request
  const prompt = request.prompt.trim()
  const title = makeThreadTitle(prompt) || t('Experiment')
  const now = new Date().toISOString()
  const candidates = request.candidates.map(
    ({ agentKind, agentLabel, config }, index): ExperimentCandidate => {
      const threadId = crypto.randomUUID()
      const { model, effort, fast } = config
      const agent = definedOnly({
        agentKind,
        agentLabel,
        model: model || undefined,
        effort: effort || undefined,
        fast,
      })
      const label = fullName(candidateName(agent, projectAgents(project)))
      return {
        threadId,
        ...agent,
        worktreeBranch: candidateBranch({ id, title }, label, index + 1),
        worktreeOwnerToken: `${id}:${threadId}`,
        worktreeState: 'pending',
      }
    },
  )
  const record = { id, projectId: project.id, title, prompt, baseBranch, baseCommit, candidates }
  return {
    ...record,
    ...(segments?.length && { segments }),
    status: 'running',
    createdAt: now,
    updatedAt: now,
  }
}

/** Shows the experiment and its threads immediately, then stores them on the host. */
async function register(experiment: Experiment, project: Project, specs: readonly ExperimentCandidateSpec[]) {
  const { id: groupId, title: groupName, projectId, prompt } = experiment
  const { addExperiment, removeExperiment } = useExperimentsStore.getState()
  // Keep these threads when the list is reloaded, because the host doesn't have them yet.
  const unpin = candidateIds(experiment).map(pinThread)
  const entries = experiment.candidates.map((candidate, index) => {
    const { threadId, agentKind, worktreeBranch } = candidate
    const { agentInstanceId, config, presentationMode } = specs[index]!
    const title = fullName(candidateName(candidate, projectAgents(project)))
    const entry = definedOnly({ threadId, projectId, title, agentKind, agentInstanceId, worktreeBranch })
    const thread = useAppStore.getState().createThread({
      ...entry,
      config,
      presentationMode,
      prompt,
      groupId,
      groupName,
      focus: false,
      suppressHostCreateIntent: true,
    })
    return { ...entry, config: thread.config, presentationMode: thread.presentationMode }
  })
  addExperiment(experiment)
  try {
    await commitManagedExperimentCreate(experiment, entries)
    return true
  } catch (error) {
    if (isManagedExperimentOutcomeUncertain(error)) failThreads(candidateIds(experiment))
    else {
      deleteCandidateThreads(experiment)
      removeExperiment(experiment.id)
    }
    showFailure(error)
    return false
  } finally {
    for (const release of unpin) release()
  }
}

async function generateTitle({ id, title, prompt, candidates }: Experiment, project: Project): Promise<void> {
  const text = await generateThreadTitle(project.location, projectAgents(project), prompt, candidates)
  const generated = text?.trim()
  if (generated && generated !== title) await storeExperimentTitle(id, generated, title)
}

/**
 * Starts the agents of an experiment. Returns how many of them have been started, including those that had
 * already received their prompt from another window.
 */
async function startCandidates(
  experiment: Experiment,
  project: Project,
  paths: ReadonlyMap<string, string>,
  askedIds: ReadonlySet<string> = new Set(),
) {
  if (paths.size === 0) return 0
  watchProjectWorktrees(project, [...paths.values()])
  const withTerminal = askedIds.size > 0 ? await foldersWithTerminal() : undefined
  const started = await Promise.all(
    [...paths].map(async ([id, path]) => {
      if (!askedIds.has(id)) return startCandidate(experiment, project, id, path)
      // Another window has sent the prompt, but may have closed before it ran the setup script. So run the
      // script now, unless the worktree already has a terminal, which means that the script was started.
      if (!withTerminal?.has(path)) setUp(project, path)
      return true
    }),
  )
  captureProductEvent('experiment.started', () => ({
    candidate_count: paths.size,
    outcome: [...paths.keys()].some((id) => getThread(id)?.status === 'error') ? 'partial' : 'started',
  }))
  return started.filter(Boolean).length
}

/**
 * Returns the worktrees that have a terminal tab, which means that their setup script was started. Includes
 * the tabs of windows that have been closed.
 */
async function foldersWithTerminal(): Promise<ReadonlySet<string | undefined>> {
  const left = await readOrphanedTabs()
  return new Set([...left, ...useShellTabStore.getState().tabs].map(({ worktreePath }) => worktreePath))
}

async function startCandidate(
  { prompt, segments }: Experiment,
  project: Project,
  threadId: string,
  worktreePath: string,
) {
  const thread = getThread(threadId)
  if (!thread) return false
  let isStarted = false
  try {
    await launchThread({
      thread: { ...thread, worktreePath },
      projectLocation: locationAtPath(project.location, worktreePath),
      prompt,
      ...(segments && { segments }),
      initialSize: DEFAULT_TERMINAL_SIZE,
    })
    isStarted = getThread(threadId)?.archived === false
  } catch (error) {
    if (isOutcomeUncertainError(error)) return false
    failThreads([threadId])
    showFailure(error)
  }
  setUp(project, worktreePath)
  return isStarted
}

function setUp(project: Project, worktreePath: string): void {
  const script = project.scripts?.setupScript
  if (script)
    runWorktreeSetupScript(project, worktreePath, script, { openTerminalPanel: false }).catch(showFailure)
}
