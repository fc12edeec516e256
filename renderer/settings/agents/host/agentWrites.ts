import type { AgentProfile, ProfileEnvironment } from '../../../contracts/records/agents/agentProfile.ts'
import type { AgentSettings } from '../../../contracts/settings/machineSettings.ts'
import type { FlushOptions } from '../../../contracts/settings/settingsSync.ts'

export type ProfileChanges = Partial<Pick<AgentProfile, 'displayName' | 'config' | 'enabled'>>

/**
 * The changes that the agent settings can make on a host. Each promise rejects if the host refuses; nothing
 * has changed then.
 */
export type AgentWrites = {
  /** Replaces the lists of hidden models under the given keys. The lists under other keys stay unchanged. */
  setHiddenModels: (listsByKey: Readonly<Record<string, readonly string[]>>) => Promise<void>
  setAgentSetting: (kind: string, key: string, value: boolean | string) => Promise<void>
  saveAgentSettings: (kind: string, values: AgentSettings, options?: FlushOptions) => Promise<void>
  setAgentDisabled: (kind: string, disabled: boolean) => Promise<void>
  createProfile: (payload: AgentProfile) => Promise<AgentProfile>
  updateProfile: (
    instanceId: string,
    changes: ProfileChanges,
    options?: { flush?: boolean },
  ) => Promise<AgentProfile>
  setProfileEnvironment: (change: {
    instanceId: string
    environment: ProfileEnvironment
  }) => Promise<AgentProfile>
  removeProfile: (instanceId: string) => Promise<void>
}

export function mergeHiddenModels(
  stored: Readonly<Record<string, string[]>>,
  changed: Parameters<AgentWrites['setHiddenModels']>[0],
): Record<string, string[]> {
  return { ...stored, ...Object.fromEntries(Object.entries(changed).map(([key, ids]) => [key, [...ids]])) }
}

/** Removes undefined fields, which mean "no change". */
export function givenChanges(changes: ProfileChanges): ProfileChanges {
  return Object.fromEntries(Object.entries(changes).filter(([, value]) => value !== undefined))
}
