/*
 * Picks the agent kind and model configuration for fixing a pull request, and reads the settings
 * that this choice depends on. A caller first awaits the settings of the project's host, then
 * passes them to the choice, which itself is synchronous. Both steps derive the host from the same
 * project key, so that agents and settings belong to one machine.
 */
import { agentStatusesForLocation } from '../../../agents/agentStatusesForLocation.ts'
import { supportsPresentationMode } from '../../../agents/choosePresentationMode.ts'
import { resolveAgentStatusForPresentation } from '../../../agents/presentationStatus.ts'
import { getHostAgentStatusLists } from '../../../agents/statuses/hostAgentStatuses.ts'
import type { AgentStatus } from '../../../contracts/records/agents/agentStatus.ts'
import type { PrWatch } from '../../../contracts/records/automation/prWatch.ts'
import type { Project } from '../../../contracts/records/projects/project.ts'
import { DEFAULT_SHARED_SETTINGS, type SharedSettings } from '../../../contracts/settings/sharedSettings.ts'
import { readSharedSettings } from '../../../contracts/settings/sharedSettingsStore.ts'
import {
  conflictResolverCandidates,
  getConflictResolverSettings,
  resolveConflictResolverModelConfig,
} from '../../../git/agents/conflictResolver.ts'
import { projectConnectionKey } from '../../../projects/machines/machine.ts'
import { withClient } from '../../../remote/clients/withClient.ts'

export type PrFixAgent = Pick<PrWatch, 'agentKind' | 'config'>

/** Chooses the agent that fixes pull requests: the same one that resolves conflicts. */
export function choosePrFixAgent(
  { location }: Pick<Project, 'location'>,
  native: readonly AgentStatus[],
  wsl: readonly AgentStatus[],
  settings: SharedSettings,
): PrFixAgent | undefined {
  const resolver = getConflictResolverSettings(location.kind, settings)
  // Agents without 'gui' support are dropped before the rest are resolved for that mode, so the
  // candidates below are all usable in it.
  const statuses = agentStatusesForLocation(location, native, wsl)
    .filter((agent) => supportsPresentationMode(agent, 'gui'))
    .map((agent) => resolveAgentStatusForPresentation(agent, 'gui'))
  // Only the first candidate counts. If it has no model, the result is undefined and the second
  // one isn't tried.
  const [agent] = conflictResolverCandidates(statuses, resolver.provider, resolver.disabledAgents)
  const config = agent && resolveConflictResolverModelConfig(resolver, agent)
  // A config exists only if there was an agent, which is why the assertion on agent holds.
  return config?.model ? { agentKind: agent!.kind, config } : undefined
}

/**
 * Chooses the agent that fixes pull requests. Uses the agents and settings of the project's host, because the
 * agent runs there.
 */
export function choosePrFixAgentOnHost(project: Project, settings: SharedSettings): PrFixAgent | undefined {
  const { windows, wsl } = getHostAgentStatusLists(projectConnectionKey(project))
  return choosePrFixAgent(project, windows, wsl, settings)
}

export async function settingsOfProjectHost(project: Project): Promise<SharedSettings> {
  const hostId = projectConnectionKey(project)
  if (hostId === undefined) return readSharedSettings()
  const settings = await withClient(hostId, (client) => client.settings())
  // The host's values win over the defaults, and a key that its answer lacks keeps the default. A
  // failed request isn't caught here, so the caller must handle the rejection.
  return { ...DEFAULT_SHARED_SETTINGS, ...(settings as Partial<SharedSettings>) }
}
