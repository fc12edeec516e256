import { useCallback } from 'react'
import { findCrewForBinding } from '../../composer/controls/crew/crewEdits.ts'
import { crewRoleTemplates } from '../../composer/controls/crew/crewTemplates.ts'
import { crewSummaryLabel, summarizeCrew } from '../../composer/controls/crew/crewTexts.ts'
import { placeCrewControl } from '../../composer/controls/placeCrewControl.ts'
import type { ComposerControl, CrewRosterModel, ModelPickOptions } from '../../composer/types.ts'
import {
  type ProviderCapabilities,
  allowsCrossagentMcp,
} from '../../contracts/records/agents/capabilities.ts'
import type {
  AgentSelection,
  Crew,
  CrewBinding,
  PresentationMode,
} from '../../contracts/records/threads/threadConfig.ts'
import { MAX_CREWS_PER_HOST } from '../../contracts/settings/crewList.ts'
import { t } from '../../frame/text/t.ts'
import { toast } from '../../frame/toast/toast.ts'
import { openSettingsOf } from '../../settings/openSettingsOf.ts'
import { useCrewHelperOptions } from './useCrewHelperOptions.ts'
import { useCrewsForScope } from './useCrewsForScope.ts'

/** The crew of a draft or thread, and the callbacks that change it. */
export type CrewOwner = {
  binding: CrewBinding | undefined
  lead: AgentSelection
  capabilities: ProviderCapabilities
  presentationMode: PresentationMode
  isDraft: boolean
  openSignal: number | undefined
  /**
   * Changes the helpers and the lead agent at once. With two separate changes, the second would start from
   * the state before the first, and revert it.
   */
  onChange: (binding: CrewBinding, lead?: AgentSelection) => void
  onChooseCrew: (crew: Crew) => void
  onNewCrew?: () => void
  onHandOff?: () => void
}

/**
 * Returns a function that adds the crews that are saved on a machine to a composer's model menu. It also adds
 * the control with which the user edits the selected crew.
 */
export function useCrewControls(machineKey: string, hasCrew: boolean) {
  const library = useCrewsForScope(machineKey)
  const helperOptions = useCrewHelperOptions(machineKey, hasCrew)
  return useCallback(
    (controls: ComposerControl[], owner: CrewOwner): ComposerControl[] => {
      const { binding, lead, isDraft, onChange, onNewCrew } = owner
      const picker = controls.find((control) => control.kind === 'provider-model')
      if (!picker) return controls
      const { modelLabelOf } = helperOptions
      const savedCrew = findCrewForBinding(binding, library.crews)
      // A running thread keeps its agent, so it can only use crews with the same lead agent.
      const crews = library.crews.filter((crew) => isDraft || crew.lead.agentKind === lead.agentKind)
      const canLead = owner.presentationMode === 'gui' && allowsCrossagentMcp(owner.capabilities, 'gui')
      const cannotLead = t(
        "{model} can't lead a crew here. Crews only work in a conversation, and with an agent that supports tools.",
        {
          model: modelLabelOf(lead),
        },
      )

      async function save(crew: Crew, saved: CrewBinding): Promise<void> {
        const isNew = !library.crews.some(({ id }) => id === crew.id)
        if (isNew && library.crews.length >= MAX_CREWS_PER_HOST) {
          toast.danger(
            t('A machine keeps at most {count} crews. Delete one first.', { count: MAX_CREWS_PER_HOST }),
          )
          return
        }
        // Use the saved crew at once, because saving on another machine takes a moment and the user may
        // continue editing.
        onChange(saved)
        await library.saveCrew(crew)
      }

      const roster: CrewRosterModel | undefined = binding && {
        binding,
        lead,
        savedCrew,
        helperOptions,
        isDraft,
        roleTemplates: crewRoleTemplates(),
        leadProviders: picker.providers,
        defaultHelper: helperOptions.defaultSelectionFor(lead),
        summary: crewSummaryLabel(modelLabelOf(lead), binding.roles, modelLabelOf),
        isDisabled: picker.isDisabled === true,
        showFallbacks:
          helperOptions.providers.length > 1 || binding.roles.some(({ fallbacks }) => fallbacks?.length),
        helperNote: canLead ? undefined : cannotLead,
        onBindingChange: onChange,
        onLeadChange: (selection) => onChange(binding, selection),
        onSaveToCrew: (crew, saved) => void save(crew, saved),
        onSaveAsNewCrew: (crew, saved) => void save(crew, saved),
        onHandOff: owner.onHandOff,
        onEditInSettings: () => openSettingsOf(machineKey, 'crews'),
      }
      return placeCrewControl(
        controls.map((control) => (control === picker ? { ...picker, machineKey } : control)),
        {
          roster,
          openSignal: owner.openSignal,
          crewSection: {
            entries: crews.map((crew) => summarizeCrew(crew, modelLabelOf)),
            current: binding && { name: binding.name ?? t('Unsaved crew') },
            currentCrewId: savedCrew?.id,
            canCreate: onNewCrew !== undefined,
            onSelect(choice) {
              const crew = 'crewId' in choice && crews.find(({ id }) => id === choice.crewId)
              if (!canLead) toast.danger(cannotLead)
              else if (crew) owner.onChooseCrew(crew)
              else if ('newCrew' in choice) onNewCrew?.()
            },
          },
        },
      )
    },
    [machineKey, library, helperOptions],
  )
}

/**
 * Returns the settings to apply when the user selects another model for a crew's lead agent. The effort and
 * the fast mode are reset if the selection doesn't contain them.
 */
export function leadPickOptions(
  crew: CrewBinding,
  { effort = '', fast = false, contextSize }: AgentSelection,
): ModelPickOptions {
  return { crew, effort, fast, ...(contextSize && { contextSize }) }
}
