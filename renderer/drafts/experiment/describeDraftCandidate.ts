/*
 * Turns a candidate into the texts and agent kinds of its row, and counts the agents that an
 * experiment would run. Both use the same member count, so a row and the total agree.
 */
import { effortLabel } from '../../agents/modelLabels.ts'
import { composerModelLabel } from '../../composer/controls/crew/crewTexts.ts'
import type { AgentStatus } from '../../contracts/records/agents/agentStatus.ts'
import { crewBindingFromConfig } from '../../contracts/records/agents/crewBinding.ts'
import { t } from '../../frame/text/t.ts'
import type { DraftExperimentCandidate } from './useDraftExperiment.ts'

const MAX_ICONS = 4

/** Counts all agents of an experiment, including the sub-agents in their crews. */
export function countAgents(candidates: readonly DraftExperimentCandidate[]): number {
  return candidates.reduce((count, candidate) => count + 1 + countMembers(candidate), 0)
}

/**
 * Without a crew, the model details come first and the agent's label second. If there are no
 * details, the label moves to the front and isn't repeated. The candidate's own agent kind heads
 * the list, so the limit on icons never removes it.
 */
export function describeDraftCandidate(candidate: DraftExperimentCandidate, agents: readonly AgentStatus[]) {
  const { agentKind, agentLabel = agentKind, config } = candidate
  const crew = crewBindingFromConfig(config)
  const model = crew
    ? `${composerModelLabel(agents, { agentKind, model: config.model })} + ${countMembers(candidate)}`
    : candidate.modelLabel
  const detail = joined(model, config.effort && effortLabel(config.effort), config.fast && t('Fast'))
  const mode = candidate.presentationMode === 'terminal' ? t('Terminal') : t('Chat')
  return {
    hasCrew: crew !== undefined,
    primary: crew ? crew.name?.trim() || t('Crew') : detail || agentLabel,
    secondary: joined(detail && (crew ? detail : agentLabel), mode),
    agentKinds: [
      ...new Set([agentKind, ...(crew?.roles ?? []).map((role) => role.selection.agentKind)]),
    ].slice(0, MAX_ICONS),
  }
}

/**
 * A role without `parallel` counts as one agent, and a candidate without a crew has no members.
 */
const countMembers = ({ config }: DraftExperimentCandidate) =>
  (crewBindingFromConfig(config)?.roles ?? []).reduce((count, { parallel = 1 }) => count + parallel, 0)

const joined = (...parts: (string | false | undefined)[]) => parts.filter(Boolean).join(' · ')
