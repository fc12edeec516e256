import type { AgentStatus } from '../../../contracts/records/agents/agentStatus.ts'
import type { Experiment } from '../../../contracts/records/automation/experiment.ts'
import { t } from '../../../frame/text/t.ts'
import { candidateName, type CandidateName, fullName } from '../candidateNames.ts'
import type { ExperimentJudgeProgress, JudgeMode, Verdict } from '../judgeExperiment.ts'

export type JudgeTranscriptEntry = { id: number } & (
  | { kind: 'capturing'; mode: JudgeMode }
  | { kind: 'judging'; mode: JudgeMode; judgeLabel: string }
  | (Extract<ExperimentJudgeProgress, { kind: 'captured' | 'captured-response' }> & CandidateName)
)

export type JudgeAssessment = CandidateName & { threadId: string; solutionLabel: string; rationale: string }
export type JudgeWinner = JudgeAssessment & { assessments: JudgeAssessment[] }

export type ExperimentJudgeRun =
  | { phase: 'running'; judgeLabel: string; transcript: JudgeTranscriptEntry[] }
  | { phase: 'won'; winner: JudgeWinner }

export type NamedCandidate = CandidateName & { threadId: string; solutionLabel: string }

export function nameCandidates({ candidates }: Experiment, agents: readonly AgentStatus[]): NamedCandidate[] {
  return candidates.map((candidate, index) => ({
    ...candidateName(candidate, agents),
    threadId: candidate.threadId,
    solutionLabel: t('Solution {number}', { number: index + 1 }),
  }))
}

export function withProgress(
  run: ExperimentJudgeRun | undefined,
  progress: ExperimentJudgeProgress,
  candidates: readonly NamedCandidate[],
): ExperimentJudgeRun | undefined {
  if (run?.phase !== 'running') return run
  const id = run.transcript.length + 1
  const add = (entry: JudgeTranscriptEntry) => ({ ...run, transcript: [...run.transcript, entry] })
  if (progress.kind === 'winner') return wonRun(progress, candidates)
  if (progress.kind === 'capturing') return add({ ...progress, id })
  if (progress.kind === 'judging') return add({ ...progress, id, judgeLabel: run.judgeLabel })
  const candidate = candidates.find(({ threadId }) => threadId === progress.threadId)
  return candidate ? add({ ...progress, id, name: candidate.name, details: candidate.details }) : run
}

export function wonRun(
  verdict: Verdict,
  candidates: readonly NamedCandidate[],
): ExperimentJudgeRun | undefined {
  const winner = candidates.find(({ threadId }) => threadId === verdict.threadId)
  if (!winner) return undefined
  const labels = candidates.map(labelWithSolution)
  const assessments = candidates.flatMap((candidate) => {
    const rationale = verdict.assessments.find(({ threadId }) => threadId === candidate.threadId)?.rationale
    return rationale === undefined ? [] : [{ ...candidate, rationale: nameSolutions(rationale, labels) }]
  })
  return {
    phase: 'won',
    winner: { ...winner, rationale: nameSolutions(verdict.rationale, labels), assessments },
  }
}

export const labelWithSolution = (candidate: NamedCandidate) =>
  `${fullName(candidate)} (${candidate.solutionLabel})`

/**
 * Replaces the numbers of the solutions with the names of their agents, because the agent that compares them
 * only sees numbers. Quoted code isn't changed.
 */
export function nameSolutions(text: string, labels: readonly string[]): string {
  return text.replace(/`[^`\n]+`|\b(?:solution|candidate) #?(\d+)\b/gi, (found, number?: string) =>
    number === undefined ? found : (labels[Number(number) - 1] ?? found),
  )
}
