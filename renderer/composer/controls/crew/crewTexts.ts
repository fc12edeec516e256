/*
 * Builds the display texts for crews and for a single model selection, without changing its input
 * or keeping state. Callers pass in the function that names a selection, so the texts follow
 * whatever labels the caller uses. A crew's menu entry joins the lead and one line per helper role
 * into a multi-line text.
 */
import type { CrewMenuEntry } from '../../../agents/menu/modelMenuItem.ts'
import { effortLabel } from '../../../agents/modelLabels.ts'
import { resolvePresentationCapabilities } from '../../../agents/presentationStatus.ts'
import type { AgentStatus } from '../../../contracts/records/agents/agentStatus.ts'
import type {
  AgentSelection,
  Crew,
  CrewPolicy,
  CrewRole,
} from '../../../contracts/records/threads/threadConfig.ts'
import { t } from '../../../frame/text/t.ts'

type LabelOf = (selection: AgentSelection) => string

/** Describes a saved crew for the model menu. */
export function summarizeCrew({ id, name, lead, roles }: Crew, labelOf: LabelOf): CrewMenuEntry {
  // Missing or empty parts are dropped before joining, so a selection without an effort leaves no
  // stray separator.
  const describe = (selection: AgentSelection) =>
    [labelOf(selection), selection.effort && effortLabel(selection.effort), selection.contextSize]
      .filter(Boolean)
      .join(' · ')
  const lines = roles.map(
    (role) =>
      `${crewRoleLabel(role)}: ${describe(role.selection)}${role.noEdits ? ` · ${t('Read-only')}` : ''}`,
  )
  return {
    crewId: id,
    name,
    leadLabel: labelOf(lead),
    leadKind: lead.agentKind,
    helperKinds: [...new Set(roles.map(({ selection }) => selection.agentKind))],
    details: [`${t('Lead')}: ${describe(lead)}`, ...lines].join('\n'),
  }
}

/**
 * A single helper is named, but any other number is only counted: three roles end in "+ 3".
 */
export function crewSummaryLabel(leadLabel: string, roles: readonly CrewRole[], labelOf: LabelOf): string {
  return `${leadLabel} + ${roles.length === 1 ? labelOf(roles[0]!.selection) : roles.length}`
}

/**
 * The count shows only above 1, so a role that runs three times in parallel ends in "×3".
 */
export const crewRoleLabel = ({ label, parallel = 1 }: CrewRole) =>
  parallel > 1 ? `${label} ×${parallel}` : label

export const crewPolicyLabel = (policy: CrewPolicy) =>
  policy === 'crew-only' ? t('Crew only') : t('Crew first')

export function composerModelLabel(
  statuses: readonly AgentStatus[],
  { agentKind, model }: AgentSelection,
): string {
  // If the agent isn't installed or its list lacks the model, the raw model id is shown.
  const status = statuses.find(({ kind, installed }) => installed && kind === agentKind)
  const models = status && resolvePresentationCapabilities(status.capabilities, 'gui').models
  return models?.find(({ id }) => id === model)?.label ?? model
}
