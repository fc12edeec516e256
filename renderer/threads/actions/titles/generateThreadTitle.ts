import type { Reader } from '../../../contracts/records/agents/agentsAllowedToRead.ts'
import type { AgentStatus } from '../../../contracts/records/agents/agentStatus.ts'
import type { ProjectLocation } from '../../../contracts/records/projects/location.ts'
import { readSharedSettings } from '../../../contracts/settings/sharedSettingsStore.ts'
import { generatedTextLanguageName, readSystemLanguages } from '../../../frame/text/locales.ts'
import { settingsOfHost } from '../../../remote/settings/hostSettings.ts'
import { callHost } from '../../../runtime/bridge.ts'
import { runTitleGeneration } from './runTitleGeneration.ts'

/**
 * Requests a title for a thread from an agent. Returns undefined if the user has disabled generated titles.
 * Projects in WSL have separate settings for this.
 */
export function generateThreadTitle(
  projectLocation: ProjectLocation,
  agentStatuses: readonly AgentStatus[],
  prompt: string,
  readers: readonly Reader[],
): Promise<string> | undefined {
  const settings = settingsOfHost(projectLocation.remoteServerId)
  const { provider, ...choice } =
    projectLocation.kind === 'wsl'
      ? {
          provider: settings.wslTitleGenProvider,
          selection: settings.wslTitleGenSelection,
          model: settings.wslTitleGenModel,
          effort: settings.wslTitleGenEffort,
          fast: settings.wslTitleGenFast,
        }
      : {
          provider: settings.titleGenProvider,
          selection: settings.titleGenSelection,
          model: settings.titleGenModel,
          effort: settings.titleGenEffort,
          fast: settings.titleGenFast,
        }
  if (provider === 'disabled') return undefined
  return runTitleGeneration({
    projectLocation,
    agentStatuses,
    provider,
    prompt,
    readers,
    ...choice,
    disabledAgents: settings.disabledAgents,
    language: generatedTextLanguageName('match-app', readSharedSettings().locale, readSystemLanguages()),
    invoke: (request) => callHost('generateTitle', request),
  })
}
