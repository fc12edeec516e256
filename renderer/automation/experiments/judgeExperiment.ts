import { listUtilityTaskProviders } from '../../agents/utilityTask.ts'
import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import { modelOfUser } from '../../contracts/records/agents/agentsAllowedToRead.ts'
import type { AgentStatus } from '../../contracts/records/agents/agentStatus.ts'
import {
  type Experiment,
  type ExperimentAssessment,
  type JudgeProgress,
  JudgeProgressEventSchema,
} from '../../contracts/records/automation/experiment.ts'
import type { Project } from '../../contracts/records/projects/project.ts'
import { useSharedSettingsStore } from '../../contracts/settings/sharedSettingsStore.ts'
import { analyticsProviderKind } from '../../frame/telemetry/analyticsValues.ts'
import { errorText } from '../../frame/text/errorText.ts'
import { t } from '../../frame/text/t.ts'
import { toast } from '../../frame/toast/toast.ts'
import { callHost, readBridge } from '../../runtime/bridge.ts'
import { definedOnly } from '../../runtime/client/apiPath.ts'
import { useAppStore } from '../../state/app/store.ts'
import { threadConfigAnalyticsProperties } from '../../threads/actions/analytics/threadConfigAnalytics.ts'
import { captureProductEvent } from '../../threads/actions/analytics/trackThreadEvents.ts'
import { candidateIds } from './candidateThreads.ts'
import { snapshotRequest } from './candidateWorktrees.ts'
import { storeCrown } from './crownExperimentCandidate.ts'
import { projectAgents } from './projectAgents.ts'
import { readCandidateResponse } from './readCandidateResponse.ts'
import { withExperimentOperation } from './withExperimentOperation.ts'

export type JudgeMode = 'changes' | 'responses'

export type ExperimentJudgeSelection = {
  agentKind: string
  model?: string | undefined
  effort?: string | undefined
  fast?: boolean | undefined
  mode?: JudgeMode | undefined
}

export type Verdict = { threadId: string; rationale: string; assessments: ExperimentAssessment[] }

export type ExperimentJudgeProgress =
  | Exclude<JudgeProgress, { kind: 'judging' }>
  | { kind: 'capturing'; mode: JudgeMode }
  | { kind: 'judging'; mode: JudgeMode }
  | ({ kind: 'winner' } & Verdict)

type Report = (progress: ExperimentJudgeProgress) => void
type Judge = ExperimentJudgeSelection & { agent: AgentStatus; mode: JudgeMode }

/**
 * The experiments in which the user has cancelled the choice of a winner by an agent. The host can't cancel a
 * request that it hasn't received yet, so this window must not send that request, or must ignore its result.
 */
const cancelledIds = new Set<string>()

/** Lets an agent choose the winner of an experiment. Resolves to true if its choice was stored. */
export function judgeExperiment(
  experimentId: string,
  selection?: ExperimentJudgeSelection,
  report: Report = () => undefined,
): Promise<boolean> {
  async function judgeCandidates(experiment: Experiment, project: Project): Promise<boolean> {
    const judge = chooseJudge(experiment, project, selection)
    if (!judge) {
      toast.warning(
        t(
          'No agent is available as a judge. Install or sign in to one that can write text in the background.',
        ),
      )
      return false
    }
    cancelledIds.delete(experimentId)
    const stopListening = followProgress(experimentId, judge.mode, report)
    try {
      return await askJudge(experiment, project, judge, report)
    } catch (error) {
      if (/\babort(ed)?\b/i.test(errorText(error))) return false
      throw error
    } finally {
      stopListening?.()
    }
  }
  return withExperimentOperation(experimentId, judgeCandidates, t('Judging failed.'))
}

export function cancelExperimentJudge(experimentId: string): void {
  cancelledIds.add(experimentId)
  ignoreFailure(callHost('cancelJudgeExperiment', { experimentId })) // The verdict is ignored in any case.
}

export function isJudgeEligibleAgent(agent: AgentStatus, disabledAgents: readonly string[]): boolean {
  const { kind, installed, authState, capabilities } = agent
  return (
    installed &&
    authState !== 'missing' &&
    !disabledAgents.includes(kind) &&
    capabilities.supportsOneShot === true &&
    capabilities.models.length > 0
  )
}

/** Returns the agents that may read the candidates' work without being chosen by the user. */
export const listAutomaticJudges = (
  { candidates }: Experiment,
  agents: readonly AgentStatus[],
): readonly AgentStatus[] =>
  listUtilityTaskProviders(agents, 'auto', () => undefined, { readers: candidates, requireOneShot: true })

function chooseJudge(
  experiment: Experiment,
  project: Project,
  selection?: ExperimentJudgeSelection,
): Judge | undefined {
  const { disabledAgents } = useSharedSettingsStore.getState()
  const agents = projectAgents(project)
  const agent = selection
    ? agents.find((one) => one.kind === selection.agentKind && isJudgeEligibleAgent(one, disabledAgents))
    : listAutomaticJudges(experiment, agents)[0]
  if (!agent) return undefined
  const threadIds = candidateIds(experiment)
  const reference = useAppStore
    .getState()
    .threads.find(({ id, agentKind }) => threadIds.includes(id) && agentKind === agent.kind)?.config
  return {
    agent,
    agentKind: agent.kind,
    model: (selection?.model ?? reference?.model) || modelOfUser(agent)?.id,
    effort: (selection?.effort ?? reference?.effort) || undefined,
    fast: selection?.fast ?? reference?.fast,
    mode: selection?.mode ?? 'changes',
  }
}

function followProgress(experimentId: string, mode: JudgeMode, report: Report) {
  return readBridge()?.onSupervisorEvent?.((message) => {
    const event = JudgeProgressEventSchema.safeParse(message).data
    if (event?.experimentId !== experimentId) return
    report(event.progress.kind === 'judging' ? { kind: 'judging', mode } : event.progress)
  })
}

async function askJudge(
  experiment: Experiment,
  project: Project,
  { agent, ...judge }: Judge,
  report: Report,
) {
  const { agentKind, model, effort, fast, mode } = judge
  report({ kind: 'capturing', mode })
  const readResponse = async (threadId: string) => ({
    threadId,
    response: await readCandidateResponse(threadId),
  })
  const responses =
    mode === 'responses' ? await Promise.all(candidateIds(experiment).map(readResponse)) : undefined
  if (cancelledIds.has(experiment.id)) return false
  const {
    winnerThreadId: threadId,
    rationale,
    assessments,
    hash,
  } = await callHost('judgeExperimentSnapshot', {
    ...snapshotRequest(experiment, project),
    ...definedOnly({ ...judge, responses }),
    prompt: experiment.prompt,
  })
  if (cancelledIds.has(experiment.id)) return false

  const verdict = { threadId, rationale, assessments }
  const stored = await storeCrown(experiment.id, {
    ...verdict,
    source: 'ai',
    comparisonMode: mode,
    modelLabel: model ? `${agent.label} · ${model}` : agent.label,
    ...(mode === 'changes' && { snapshotHash: hash }),
    createdAt: new Date().toISOString(),
  })
  if (!stored) return false
  const config = { model: model ?? '', effort, fast }
  captureProductEvent('experiment.winner_selected', () => ({
    ...threadConfigAnalyticsProperties({ agentKind, config, capabilities: agent.capabilities }),
    candidate_count: experiment.candidates.length,
    provider: analyticsProviderKind(agentKind),
    source: 'ai',
  }))
  report({ kind: 'winner', ...verdict })
  return true
}
