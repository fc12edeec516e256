/*
 * Connects a draft's crew with its model choice. A crew has a lead, and the lead's agent and model
 * become the draft's own if they are available in the current presentation mode. If they aren't,
 * the draft keeps its model and takes over only the crew. Both exported functions follow this rule
 * and share one availability check. Neither changes its input: one returns a new selection, the
 * other hands changes to the draft's patch and pick functions.
 */
import { supportsPresentationMode } from '../../agents/choosePresentationMode.ts'
import {
  findCrewForBinding,
  singleRoleCrewBinding,
  toAgentSelection,
} from '../../composer/controls/crew/crewEdits.ts'
import { crewRoleTemplates, DEFAULT_CREW_ROLE_ID } from '../../composer/controls/crew/crewTemplates.ts'
import { requestComposerControl } from '../../composer/useComposerControlRequests.ts'
import type { AgentStatus } from '../../contracts/records/agents/agentStatus.ts'
import { crewBindingFromSavedCrew } from '../../contracts/records/agents/crewBinding.ts'
import type { AgentSelection, Crew, PresentationMode } from '../../contracts/records/threads/threadConfig.ts'
import { t } from '../../frame/text/t.ts'
import { toast } from '../../frame/toast/toast.ts'
import { type CrewOwner, leadPickOptions } from '../../thread-pane/crews/useCrewControls.ts'
import { agentInMode, pickDraftModel, type Selection, type SelectionContext } from './selection.ts'
import type { DraftSelectionState } from './useDraftSelection.ts'

/**
 * A draft starts with the crew of the last thread. If the user has saved that crew and edited it after that
 * thread began, uses the edited version.
 */
export function followSavedCrew(
  selection: Selection | undefined,
  context: SelectionContext,
  crews: readonly Crew[],
): Selection | undefined {
  const saved = findCrewForBinding(selection?.crew ?? undefined, crews)
  // Without a selection or a saved crew that matches, the same object comes back, so callers see
  // no change.
  if (!selection || !saved) return selection
  const crew = crewBindingFromSavedCrew(saved)
  const { lead } = saved
  // Can end as false when the lead isn't offered, as 'refused', or without a result. Only a real
  // selection is used below. In the other cases, the edited crew is attached to the unchanged
  // model.
  const step =
    isOffered(lead, context.agents, selection.presentationMode) &&
    pickDraftModel(
      selection,
      context,
      { agentKind: lead.agentKind, model: lead.model },
      leadPickOptions(crew, lead),
    )
  return step && step !== 'refused' ? step : { ...selection, crew }
}

/**
 * Lets the composer's controls read and change the draft's crew. Returns undefined until an agent is selected.
 */
export function draftCrewOwner(
  { agents, agent, selection, patch, pickModel }: DraftSelectionState,
  composerKey: string,
  openSignal: number | undefined,
): CrewOwner | undefined {
  if (!agent || !selection) return undefined
  const { presentationMode } = selection
  const current = toAgentSelection(selection.agentKind, selection.config)

  const onChange: CrewOwner['onChange'] = (binding, lead) => {
    // Picking the model carries the crew along in the pick options, so this branch returns before
    // the separate patch.
    if (lead && isOffered(lead, agents, presentationMode)) {
      pickModel({ agentKind: lead.agentKind, model: lead.model }, leadPickOptions(binding, lead))
      return
    }
    // The empty object leaves the other settings alone. Only the crew changes, and the current
    // agent goes on as its lead.
    patch({}, undefined, binding)
    if (!lead) return
    // Falls back to the raw agent kind, because the missing agent may not be in the list and then
    // has no label.
    const wanted = agents.find(({ kind }) => kind === lead.agentKind)?.label ?? lead.agentKind
    toast.warning(
      t("This crew's lead, {model} from {agent}, isn't available. {current} leads it instead.", {
        model: lead.model,
        agent: wanted,
        current: agent.label,
      }),
    )
  }

  return {
    binding: selection.crew ?? undefined,
    lead: current,
    capabilities: agent.capabilities,
    presentationMode,
    isDraft: true,
    openSignal,
    onChange,
    onChooseCrew: (crew) => onChange(crewBindingFromSavedCrew(crew), crew.lead),
    onNewCrew() {
      const template = crewRoleTemplates().find(({ id }) => id === DEFAULT_CREW_ROLE_ID)
      // A crew needs a model for its first role. Without one, or without the default template,
      // nothing happens.
      if (!template || !current.model) return
      // Passes no lead, because the crew is built from the current agent and model. This skips the
      // model pick and the warning.
      onChange(singleRoleCrewBinding(current, template))
      // Opens the settings of the new crew. Wait until their control is rendered, and the model menu has
      // returned the focus.
      requestAnimationFrame(() => requestComposerControl(composerKey, 'crew'))
    },
  }
}

/**
 * A lead counts as offered only if its agent is listed, supports the mode and has the model in
 * that mode. A model that an agent has in 'gui' but not in 'terminal' fails in a terminal draft.
 */
function isOffered(
  { agentKind, model }: AgentSelection,
  agents: readonly AgentStatus[],
  presentationMode: PresentationMode,
): boolean {
  const agent = agents.find(({ kind }) => kind === agentKind)
  if (!agent || !supportsPresentationMode(agent, presentationMode)) return false
  // Asks for the models of this mode instead of the agent's general list. The non-null assertion
  // relies on the agent having been found above.
  return agentInMode(agents, { agentKind, presentationMode })!.capabilities.models.some(
    ({ id }) => id === model,
  )
}
