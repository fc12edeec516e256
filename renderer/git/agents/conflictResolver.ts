import { supportsPresentationMode } from '../../agents/choosePresentationMode.ts'
import { listUtilityTaskProviders, resolveUtilityTaskModel } from '../../agents/utilityTask.ts'
import { conflictResolverTask } from '../../agents/utilityTaskDefaults.ts'
import { carefulPolicy } from '../../contracts/records/agents/capabilities.ts'
import type { AgentStatus } from '../../contracts/records/agents/agentStatus.ts'
import type { ProjectLocation } from '../../contracts/records/projects/location.ts'
import type {
  ModelSelection,
  PresentationMode,
  ThreadConfig,
} from '../../contracts/records/threads/threadConfig.ts'
import type { SharedSettings } from '../../contracts/settings/sharedSettings.ts'
import { t } from '../../frame/text/t.ts'
import { resolveFastForModel } from '../../agents/threadConfig/threadConfigFields.ts'

export type ConflictResolverSettings = {
  provider: string
  selection: ModelSelection
  /**
   * `canonical` if the user's settings contain `selection` as a whole. `legacy` if it was put together from
   * the older settings for model, effort and speed.
   */
  selectionSource: 'legacy' | 'canonical'
  presentationMode: PresentationMode
  disabledAgents?: readonly string[]
}

export type ConflictResolverLaunch = {
  agentKind: string
  config: ThreadConfig
  prompt: string
  presentationMode: PresentationMode | undefined
}

/**
 * Plans the thread that resolves the conflicts in these files. Returns undefined if no agent can. The agent
 * reads untrusted changes from other branches, so it needs approval for everything except editing these
 * files.
 */
export function planConflictResolverLaunch(
  settings: ConflictResolverSettings,
  statuses: readonly AgentStatus[],
  paths: readonly string[],
): ConflictResolverLaunch | undefined {
  const [agent] = conflictResolverCandidates(statuses, settings.provider, settings.disabledAgents)
  if (!agent || paths.length === 0) return undefined
  const { presentationMode } = agent.capabilities
  const approvalPolicy = carefulPolicy(agent.capabilities)
  return {
    agentKind: agent.kind,
    config: {
      ...resolveConflictResolverModelConfig(settings, agent),
      ...(approvalPolicy && { approvalPolicy }),
      freeEdits: [...paths],
    },
    prompt: t(
      'Resolve the merge conflicts in these files:\n{fileList}\n\nKeep what both sides meant to do, remove all conflict markers, and stage each file once it is resolved. Do not commit.',
      { fileList: paths.map((path) => `- ${path}`).join('\n') },
    ),
    presentationMode: supportsPresentationMode(agent, settings.presentationMode)
      ? settings.presentationMode
      : presentationMode,
  }
}

/**
 * Returns the user's settings for resolving conflicts. Projects inside WSL have separate ones, but use the
 * general settings until the user selects an agent or a model for WSL.
 */
export function getConflictResolverSettings(
  kind: ProjectLocation['kind'],
  all: SharedSettings,
): ConflictResolverSettings {
  const hasWslChoice =
    all.wslConflictResolverProvider !== 'auto' ||
    all.wslConflictResolverModel.trim() !== '' ||
    Boolean(all.wslConflictResolverSelection)
  const group = kind === 'wsl' && hasWslChoice ? 'wslConflictResolver' : 'conflictResolver'
  const stored = all[`${group}Selection`]
  return {
    provider: all[`${group}Provider`],
    selection: stored ?? {
      model: all[`${group}Model`],
      effort: all[`${group}Effort`],
      fast: all[`${group}Fast`],
    },
    selectionSource: stored ? 'canonical' : 'legacy',
    presentationMode: all[`${group}PresentationMode`],
    disabledAgents: all.disabledAgents,
  }
}

export function conflictResolverCandidates(
  statuses: readonly AgentStatus[],
  provider: string,
  disabledAgents?: readonly string[],
): AgentStatus[] {
  return listUtilityTaskProviders(statuses, provider, conflictResolverTask.get, { disabledAgents })
}

export function resolveConflictResolverModelConfig(
  { provider, selection, selectionSource }: ConflictResolverSettings,
  agent: AgentStatus,
): ThreadConfig {
  if (selectionSource === 'canonical') {
    const { selectionBinding: _binding, ...config } = selection
    return { ...config, model: config.model || resolveConflictResolverModel(agent, '', '').model }
  }
  const resolved = resolveConflictResolverModel(agent, selection.model, selection.effort ?? '')
  // If the user has set both agent and model, use that model even if the agent doesn't list it.
  const model = (provider !== 'auto' && selection.model.trim()) || resolved.model
  return {
    model,
    ...(resolved.effort && { effort: resolved.effort }),
    ...(resolveFastForModel(agent, model, selection.fast) && { fast: true }),
  }
}

export const resolveConflictResolverModel = (agent: AgentStatus, model: string, effort: string) =>
  resolveUtilityTaskModel(agent, model, effort, conflictResolverTask.get)
