/*
 * Hands the host adapter of an agent page down to its components and offers hooks that read that
 * host's settings, profiles and permissions. The hooks take the `connectionKey` from the adapter,
 * which is undefined for the window's own host and selects the source of the data. They throw if
 * there is no provider above them.
 */
import { createContext, type ReactNode, use, useState } from 'react'
import type { AgentProfile } from '../../../contracts/records/agents/agentProfile.ts'
import type { AgentSettings } from '../../../contracts/settings/machineSettings.ts'
import { useSharedSettingsStore } from '../../../contracts/settings/sharedSettingsStore.ts'
import { useHostSetting } from '../../../remote/settings/hostSettings.ts'
import type { AgentHostAdapter } from './createAgentHostAdapter.ts'
import { useRemoteAgentProfiles } from './remoteAgentProfiles.ts'

const AgentHostContext = createContext<AgentHostAdapter | undefined>(undefined)
/**
 * Shared by all fallbacks, so that a missing record has the same identity in each render. Frozen,
 * because a write by one reader would show up for the others.
 */
const NOTHING = Object.freeze({})

export function AgentHostAdapterProvider({
  host,
  children,
}: {
  host: AgentHostAdapter
  children: ReactNode
}) {
  return <AgentHostContext value={host}>{children}</AgentHostContext>
}

export function useAgentHostAdapter(): AgentHostAdapter {
  const host = use(AgentHostContext)
  if (host) return host
  throw new Error('Agent settings need an AgentHostAdapterProvider around them.')
}

export function useAgentKindSettings(kind: string): AgentSettings {
  return useHostSetting(useAgentHostAdapter().connectionKey, 'agentSettings')[kind] ?? NOTHING
}

export function useHostHiddenModels(): Record<string, string[]> {
  return useHostSetting(useAgentHostAdapter().connectionKey, 'hiddenModels')
}

export function useCanEditAgentSettings(): boolean {
  const { isOnline, canWrite } = useAgentHostAdapter()
  return isOnline && canWrite
}

/** Returns the agent profiles of the current host, by id. */
export function useAgentProfiles(): Record<string, AgentProfile> {
  const { connectionKey } = useAgentHostAdapter()
  // Hooks can't be called conditionally, so both sources are read and the choice follows below.
  const local = useSharedSettingsStore((settings) => settings.agentInstances)
  const paired = useRemoteAgentProfiles(connectionKey)?.profiles
  // A paired host whose profiles aren't known gives an empty record, never the profiles of this
  // desktop.
  return connectionKey ? (paired ?? NOTHING) : local
}

/**
 * Returns a profile. While its host is offline, returns the last known state, so that an open form and its
 * unsaved input stay.
 */
export function useAgentProfile(instanceId: string | undefined): AgentProfile | undefined {
  const { connectionKey } = useAgentHostAdapter()
  // The window's own host is never away. A paired one counts as away as long as its profiles are
  // unknown.
  const isAway = useRemoteAgentProfiles(connectionKey)?.profiles === undefined && connectionKey !== undefined
  const current = useAgentProfiles()[instanceId ?? '']
  const [last, setLast] = useState(current)
  // Setting state during rendering makes React render again at once, and the comparison ends that
  // loop. When the host goes away, `current` becomes undefined but `last` keeps the profile. When
  // the host is back and the profile was deleted there, `last` becomes undefined as well.
  if (!isAway && last !== current) setLast(current)
  return isAway ? last : current
}
