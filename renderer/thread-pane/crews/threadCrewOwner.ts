/*
 * Translates crew edits into changes of an existing thread. Each edit ends in one of three ways: a
 * patch of the settings, a change of the lead's model, or a request to switch the agent. Choosing
 * a saved crew takes the same path as editing the current one.
 */
import { toAgentSelection } from '../../composer/controls/crew/crewEdits.ts'
import type { ThreadCrewHandlers } from '../../composer/controls/model/buildThreadModelControls.ts'
import type { AgentStatus } from '../../contracts/records/agents/agentStatus.ts'
import {
  crewBindingFromConfig,
  crewBindingFromSavedCrew,
} from '../../contracts/records/agents/crewBinding.ts'
import type { Thread } from '../../contracts/records/threads/thread.ts'
import { useProviderSwitchRequestStore } from '../../state/threads/holds.ts'
import { type CrewOwner, leadPickOptions } from './useCrewControls.ts'

/**
 * Lets the user change the helpers of an existing thread (its crew). Changes apply from the next message. A
 * thread that was started without a crew can't get one later.
 */
export function threadCrewOwner(
  { id, agentKind, config, presentationMode }: Thread,
  { capabilities }: AgentStatus,
  { patch, changeLead }: ThreadCrewHandlers,
  openSignal: number | undefined,
): CrewOwner {
  const onHandOff = () => useProviderSwitchRequestStore.getState().request(id)
  const onChange: CrewOwner['onChange'] = (binding, lead) => {
    // Without a lead, only the helpers change. A lead of another agent can't be applied to this
    // thread, so a hand-off is requested and the binding isn't saved. Otherwise the crew and the
    // lead's settings travel in one call, whether or not the model changes.
    if (!lead) return patch({}, binding)
    if (lead.agentKind !== agentKind) return onHandOff()
    const { crew, ...settings } = leadPickOptions(binding, lead)
    if (lead.model === config.model) patch(settings, crew)
    else changeLead({ agentKind, model: lead.model, selectionIntent: 'exact' }, { crew, ...settings })
  }
  return {
    binding: crewBindingFromConfig(config),
    lead: toAgentSelection(agentKind, config),
    capabilities,
    presentationMode,
    isDraft: false,
    openSignal,
    onChange,
    onHandOff,
    // Passes the crew's lead along, so a crew led by another agent leads to a hand-off.
    onChooseCrew: (crew) => onChange(crewBindingFromSavedCrew(crew), crew.lead),
  }
}
