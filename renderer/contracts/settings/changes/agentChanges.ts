import { agentProfileKind, type AgentProfile } from '../../records/agents/agentProfile.ts'
import type { InstalledAcpAgent } from '../../records/agents/acpRegistry.ts'
import type { PresentationMode } from '../../records/threads/threadConfig.ts'
import { withMembership, withoutKey } from '../collections.ts'
import { providerOrderForMachine, type MachineScopeMode, type MachineScopeModes } from '../machineSettings.ts'
import type { SharedSettings } from '../sharedSettings.ts'

type Change = Partial<SharedSettings>

export const agentChanges = {
  setAgentSetting: (
    settings: SharedSettings,
    kind: string,
    key: string,
    value: boolean | string,
  ): Change => ({
    agentSettings: { ...settings.agentSettings, [kind]: { ...settings.agentSettings[kind], [key]: value } },
  }),

  setAgentDisabled: (settings: SharedSettings, kind: string, disabled: boolean): Change => ({
    disabledAgents: withMembership(settings.disabledAgents, kind, disabled),
  }),

  setLastPresentationMode: (settings: SharedSettings, kind: string, mode: PresentationMode): Change => ({
    lastPresentationModeByAgent: { ...settings.lastPresentationModeByAgent, [kind]: mode },
  }),

  setAgentInstance: (settings: SharedSettings, profile: AgentProfile): Change => ({
    agentInstances: { ...settings.agentInstances, [profile.id]: profile },
  }),

  /**
   * Removes an agent profile and most of the settings that were stored for it. Each profile has its own agent
   * kind, so no other profile uses these settings.
   */
  removeAgentInstance(settings: SharedSettings, id: string): Change {
    const profile = settings.agentInstances[id]
    if (!profile) return {}
    const kind = agentProfileKind(profile)
    const isOther = (pick: { agentKind: string }) => pick.agentKind !== kind
    return {
      agentInstances: withoutKey(settings.agentInstances, id),
      providerConfigs: withoutKey(settings.providerConfigs, kind),
      providerModelPreferences: withoutKey(settings.providerModelPreferences, kind),
      hiddenModels: withoutKey(settings.hiddenModels, kind),
      agentSettings: withoutKey(settings.agentSettings, kind),
      lastPresentationModeByAgent: withoutKey(settings.lastPresentationModeByAgent, kind),
      disabledAgents: withMembership(settings.disabledAgents, kind, false),
      favoriteModels: settings.favoriteModels.filter(isOther),
      recentModels: settings.recentModels.filter(isOther),
      providerOrder: withMembership(settings.providerOrder, kind, false),
    }
  },

  /**
   * Stores the host's list of installed registry agents. With `changedIds`, keeps the stored entries of all
   * other agents: the host's answers may arrive out of order, so the list may be outdated for them.
   */
  syncAcpRegistryInstalledAgents(
    settings: SharedSettings,
    installed: readonly InstalledAcpAgent[],
    changedIds?: readonly string[],
  ): Change {
    const listed = Object.fromEntries(installed.map((agent) => [agent.id, agent]))
    if (!changedIds) return { acpRegistryInstalledAgents: listed }
    const unchanged = Object.entries(settings.acpRegistryInstalledAgents).filter(
      ([id]) => !changedIds.includes(id),
    )
    return { acpRegistryInstalledAgents: { ...listed, ...Object.fromEntries(unchanged) } }
  },

  setMachineProviderOrder: (settings: SharedSettings, machineKey: string, order: string[]): Change => ({
    machineSettings: {
      ...settings.machineSettings,
      [machineKey]: { ...settings.machineSettings[machineKey], providerOrder: order },
    },
  }),

  setMachineScopeMode: (
    settings: SharedSettings,
    list: keyof MachineScopeModes,
    mode: MachineScopeMode,
  ): Change => ({ machineScopeModes: { ...settings.machineScopeModes, [list]: mode } }),

  /** Applies this machine's order of agents to all machines, which then share it again. */
  syncProviderOrderFromMachine: (settings: SharedSettings, machineKey: string): Change => ({
    providerOrder: [...providerOrderForMachine(settings, machineKey)],
    machineScopeModes: { ...settings.machineScopeModes, providerOrder: 'synced' },
  }),
}
