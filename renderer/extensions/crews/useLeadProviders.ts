/*
 * Determines which agents and models can lead a crew on a machine. useLeadProviders filters the
 * agent statuses, sorts them by the user's provider order and leaves out hidden models.
 * defaultLeadOf then takes the first entry with a model, so the provider order also decides the
 * default lead.
 */
import { useMemo } from 'react'
import { supportsPresentationMode } from '../../agents/choosePresentationMode.ts'
import { hiddenModelsKeyOfEntry, type ModelPickerProvider } from '../../agents/menu/providerEntries.ts'
import { keepSelectedModel, removeHiddenModelsUnlessEmpty } from '../../agents/modelOptions.ts'
import { resolveComposerModelSelection } from '../../composer/controls/crew/crewMembers.ts'
import { providerEntryForMode } from '../../composer/controls/model/pickerEntries.ts'
import type { AgentSelection } from '../../contracts/records/threads/threadConfig.ts'
import { useSharedSettingsStore } from '../../contracts/settings/sharedSettingsStore.ts'
import { useHostSetting } from '../../remote/settings/hostSettings.ts'
import { crewScopeOf } from '../../thread-pane/crews/useCrewsForScope.ts'
import { useMachineAgentStatuses } from '../../thread-pane/crews/useCrewHelperOptions.ts'

/** Returns a machine's agents that can lead a crew: those that work in a conversation, not in a terminal. */
export function useLeadProviders(
  machineKey: string,
  current: AgentSelection | undefined,
): ModelPickerProvider[] {
  const statuses = useMachineAgentStatuses(machineKey)
  const hiddenModels = useHostSetting(crewScopeOf(machineKey).host, 'hiddenModels')
  const order = useSharedSettingsStore((settings) => settings.providerOrder)
  return useMemo(() => {
    // Kinds missing from the order share the rank after the last listed one. With the order ["b",
    // "a"], "b" gets 0, "a" gets 1 and "c" gets 2. Sorting is stable, so several unlisted kinds
    // keep their order from `statuses`.
    const rank = (kind: string) => (order.includes(kind) ? order.indexOf(kind) : order.length)
    return statuses
      .filter((status) => status.installed && supportsPresentationMode(status, 'gui'))
      .toSorted((a, b) => rank(a.kind) - rank(b.kind))
      .map((status) => {
        const entry = providerEntryForMode(status, 'gui')
        const shown = removeHiddenModelsUnlessEmpty(
          entry.capabilities,
          hiddenModels[hiddenModelsKeyOfEntry(entry)],
        )
        // Applies only to the entry of the current lead's agent. For other agents no model is
        // selected, so none needs to be kept.
        const selected = current?.agentKind === entry.kind ? current.model : undefined
        return { ...entry, capabilities: keepSelectedModel(shown, entry.capabilities, selected) }
      })
  }, [statuses, hiddenModels, order, current])
}

/**
 * Undefined if no provider has any models, which also leaves the caller without a default helper.
 */
export function defaultLeadOf(providers: readonly ModelPickerProvider[]): AgentSelection | undefined {
  const provider = providers.find(({ capabilities }) => capabilities.models.length > 0)
  return (
    provider &&
    resolveComposerModelSelection(provider.capabilities, provider.kind, provider.capabilities.models[0]!.id)
  )
}
