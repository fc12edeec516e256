import { useState } from 'react'
import { resolveEffort } from '../../../agents/modelOptions.ts'
import type { AgentStatus } from '../../../contracts/records/agents/agentStatus.ts'
import type { Experiment } from '../../../contracts/records/automation/experiment.ts'
import { useSharedSettingsStore } from '../../../contracts/settings/sharedSettingsStore.ts'
import { resolveFastForModel } from '../../../agents/threadConfig/threadConfigFields.ts'
import { candidateName, fullName } from '../candidateNames.ts'
import {
  cancelExperimentJudge,
  judgeExperiment,
  type JudgeMode,
  listAutomaticJudges,
} from '../judgeExperiment.ts'
import { type ExperimentJudgeRun, nameCandidates, withProgress, wonRun } from './judgeRun.ts'
import type { RunOperation } from './useOperation.ts'

export type JudgeChoice = { agentKind: string; model: string; effort: string; fast: boolean; mode: JudgeMode }

/**
 * Manages the two dialogs for choosing the winner by an agent: the selection of that agent, and its progress.
 */
export function useExperimentJudge(
  experiment: Experiment,
  judges: readonly AgentStatus[],
  agents: readonly AgentStatus[],
  runOperation: RunOperation,
) {
  const [choice, setChoice] = useState<JudgeChoice>()
  const [run, setRun] = useState<ExperimentJudgeRun>()
  const candidates = nameCandidates(experiment, agents)

  function open(): void {
    const settings = useSharedSettingsStore.getState()
    const remembered: JudgeChoice = {
      agentKind: settings.experimentJudgeProvider,
      model: settings.experimentJudgeModel,
      effort: settings.experimentJudgeEffort,
      fast: settings.experimentJudgeFast,
      mode: 'changes',
    }
    const isAvailable = judges.some(({ kind }) => kind === remembered.agentKind)
    const choice = fitJudgeChoice(remembered, isAvailable ? judges : listAutomaticJudges(experiment, agents))
    // If no agent may get the candidates' work by itself, the user has to select the model.
    setChoice(choice ?? { ...remembered, agentKind: judges[0]?.kind ?? '', model: '' })
  }

  function start(): void {
    if (!choice) return
    const { agentKind, model, effort, fast } = choice
    const settings = useSharedSettingsStore.getState()
    settings.setExperimentJudgeProvider(agentKind)
    settings.setExperimentJudgeModel(model)
    settings.setExperimentJudgeEffort(effort)
    settings.setExperimentJudgeFast(fast)
    const agentLabel = judges.find(({ kind }) => kind === agentKind)?.label
    setChoice(undefined)
    runOperation('crown', async () => {
      setRun({
        phase: 'running',
        judgeLabel: fullName(candidateName({ ...choice, agentLabel }, judges)),
        transcript: [],
      })
      const isJudged = await judgeExperiment(experiment.id, choice, (progress) =>
        setRun((current) => withProgress(current, progress, candidates)),
      )
      if (!isJudged) setRun(undefined)
    })
  }

  function showResults(): void {
    const { threadId = '', rationale = '', assessments = [] } = experiment.crown ?? {}
    setRun(wonRun({ threadId, rationale, assessments }, candidates))
  }

  const cancel = () => cancelExperimentJudge(experiment.id)
  return { choice, setChoice, run, open, start, showResults, cancel, close: () => setRun(undefined) }
}

/** Replaces the agent or model that the user has selected as the judge if it isn't available. */
export function fitJudgeChoice(wanted: JudgeChoice, judges: readonly AgentStatus[]): JudgeChoice | undefined {
  const agent = judges.find(({ kind }) => kind === wanted.agentKind) ?? judges[0]
  if (!agent) return undefined
  const { capabilities } = agent
  const model =
    (capabilities.models.find(({ id }) => id === wanted.model) ?? capabilities.models[0])?.id ?? ''
  return {
    agentKind: agent.kind,
    model,
    effort: resolveEffort(capabilities, model, wanted.effort),
    fast: resolveFastForModel(agent, model, wanted.fast),
    mode: wanted.mode,
  }
}
