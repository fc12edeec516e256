import {
  completeUtilityTaskSelection,
  findMiniModelId,
  listUtilityTaskProviders,
  resolveUtilityTaskModel,
  type UtilityTaskChoice,
  type UtilityTaskModel,
} from '../../agents/utilityTask.ts'
import { commitGenTask } from '../../agents/utilityTaskDefaults.ts'
import type { ProcedurePayload, ProcedureResult } from '../../contracts/procedures/catalogue.ts'
import type { AgentStatus } from '../../contracts/records/agents/agentStatus.ts'
import type { ProjectLocation } from '../../contracts/records/projects/location.ts'
import type { ModelSelection } from '../../contracts/records/threads/threadConfig.ts'
import type { SharedSettings } from '../../contracts/settings/sharedSettings.ts'
import { translateErrorMessage } from '../../frame/text/describeError.ts'
import { t } from '../../frame/text/t.ts'
import { callHost } from '../../runtime/bridge.ts'
import { isOfOpenConflicts } from '../actions/openConflicts.ts'
import { resolveFastForModel } from '../../agents/threadConfig/threadConfigFields.ts'

export type CommitGenSettings = UtilityTaskChoice & {
  /** The only agent that may write commit messages, or `auto` for any. */
  provider: string
  selection?: ModelSelection | null | undefined
  disabledAgents?: readonly string[]
}

export type CommitMessageRequest = CommitGenSettings & {
  projectLocation: ProjectLocation
  agentStatuses: readonly AgentStatus[]
  /** The language to write in. Undefined for English. */
  language?: string | undefined
  invoke: (request: ProcedurePayload<'generateCommitMessage'>) => Promise<WrittenMessage>
}

type WrittenMessage = ProcedureResult<'generateCommitMessage'>

/** Asks one agent after another for a commit message, until one succeeds. */
export async function generateCommitMessageWithFallback(
  request: CommitMessageRequest,
): Promise<WrittenMessage & { provider: string; model: string }> {
  const { projectLocation, agentStatuses, provider, disabledAgents, language, invoke } = request
  const candidates = commitGenCandidates(agentStatuses, provider, disabledAgents)
  if (candidates.length === 0) throw new Error(t('No agent available to generate commit message'))

  const notes: string[] = []
  for (const agent of candidates) {
    const selection = selectionFor(agent, request)
    try {
      const asked = { projectLocation, agentKind: agent.kind, selection, ...(language && { language }) }
      return { ...(await invoke(asked)), provider: agent.kind, model: selection.model || 'default' }
    } catch (error) {
      // Don't try the next agent if there are open conflicts, because it would fail as well.
      if (provider !== 'auto' || isOfOpenConflicts(error)) throw error
      notes.push(`${agent.label}: ${translateErrorMessage(error)}`)
    }
  }
  throw new Error(t('Auto commit generation failed. {reasons}', { reasons: notes.join(' | ') }))
}

type PrSummaryRequest = Omit<CommitMessageRequest, 'invoke'> & { branch: string; baseBranch: string }

export type WrittenPrSummary = { title: string; description: string; provider: string; model: string }

/**
 * Lets an agent write the title and description of a pull request. Returns undefined if `auto` is set and
 * every agent fails: the user's own text or the branch name will do instead.
 */
export async function generatePrSummaryWithFallback(
  request: PrSummaryRequest,
): Promise<WrittenPrSummary | undefined> {
  const { projectLocation, agentStatuses, provider, disabledAgents, language, branch, baseBranch } = request
  for (const agent of commitGenCandidates(agentStatuses, provider, disabledAgents)) {
    const selection = selectionFor(agent, request)
    const asked = { projectLocation, agentKind: agent.kind, branch, baseBranch, selection }
    try {
      const summary = await callHost('generatePrSummary', { ...asked, ...(language && { language }) })
      return { ...summary, provider: agent.kind, model: selection.model || 'default' }
    } catch (error) {
      if (provider !== 'auto') throw error
    }
  }
  return undefined
}

export function getCommitGenSettings(kind: ProjectLocation['kind'], all: SharedSettings): CommitGenSettings {
  const group = kind === 'wsl' ? 'wslCommitGen' : 'commitGen'
  return {
    provider: all[`${group}Provider`],
    model: all[`${group}Model`],
    effort: all[`${group}Effort`],
    fast: all[`${group}Fast`],
    selection: all[`${group}Selection`],
    disabledAgents: all.disabledAgents,
  }
}

export function commitGenCandidates(
  statuses: readonly AgentStatus[],
  provider: string,
  disabledAgents?: readonly string[],
): AgentStatus[] {
  return listUtilityTaskProviders(statuses, provider, commitGenTask.get, {
    requireOneShot: true,
    disabledAgents,
  })
}

export function resolveCommitGenModel(agent: AgentStatus, model: string, effort: string): UtilityTaskModel {
  return resolveUtilityTaskModel(agent, model, effort, commitGenTask.get, {
    modelIds: (status, defaults) => [defaults?.model, findMiniModelId(status)],
  })
}

export function selectionFor(agent: AgentStatus, settings: CommitGenSettings): ModelSelection {
  return completeUtilityTaskSelection(settings.selection, settings, (choice) => {
    const { model, effort } = resolveCommitGenModel(agent, choice.model, choice.effort)
    return { model, effort, fast: resolveFastForModel(agent, model, choice.fast) }
  })
}
