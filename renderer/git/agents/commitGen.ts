import {
  completeUtilityTaskSelection,
  findMiniModelId,
  listUtilityTaskProviders,
  resolveUtilityTaskModel,
  type UtilityTaskChoice,
  type UtilityTaskModel,
  type UtilityTaskOptions,
} from '../../agents/utilityTask.ts'
import { commitGenTask } from '../../agents/utilityTaskDefaults.ts'
import type { ProcedurePayload, ProcedureResult } from '../../contracts/procedures/catalogue.ts'
import type { Reader } from '../../contracts/records/agents/agentsAllowedToRead.ts'
import type { AgentStatus } from '../../contracts/records/agents/agentStatus.ts'
import type { ProjectLocation } from '../../contracts/records/projects/location.ts'
import type { ModelSelection } from '../../contracts/records/threads/threadConfig.ts'
import type { SharedSettings } from '../../contracts/settings/sharedSettings.ts'
import { translateErrorMessage } from '../../frame/text/describeError.ts'
import { t } from '../../frame/text/t.ts'
import { isOfOpenConflicts } from '../actions/openConflicts.ts'
import { resolveFastForModel } from '../../agents/threadConfig/threadConfigFields.ts'

export type CommitGenSettings = UtilityTaskChoice & {
  /** The only agent that may write commit messages, or `auto` for any. */
  provider: string
  selection?: ModelSelection | null | undefined
  disabledAgents?: readonly string[]
}

type WritingRequest = CommitGenSettings & {
  projectLocation: ProjectLocation
  agentStatuses: readonly AgentStatus[]
  /** The agents that have already read the changes. */
  readers?: readonly Reader[]
  /** The language to write in. Undefined for English. */
  language?: string | undefined
}

/** The part of a request to the host that is the same for all kinds of texts. */
type ToWriter = Pick<
  ProcedurePayload<'generateCommitMessage'>,
  'projectLocation' | 'agentKind' | 'selection' | 'language'
>

type WrittenBy = { provider: string; model: string }

export type CommitMessageRequest = WritingRequest & {
  invoke: (request: ToWriter) => Promise<ProcedureResult<'generateCommitMessage'>>
}

export async function generateCommitMessageWithFallback(request: CommitMessageRequest) {
  const { agentStatuses, provider, invoke } = request
  if (commitGenCandidates(agentStatuses, provider, request).length === 0)
    throw new Error(t('No agent available to generate commit message'))
  return askInTurn(request, invoke)
}

type PrSummaryRequest = WritingRequest & {
  invoke: (request: ToWriter) => Promise<ProcedureResult<'generatePrSummary'>>
}

export type WrittenPrSummary = ProcedureResult<'generatePrSummary'> & WrittenBy

/** Lets an agent write the title and description of a pull request. */
export const generatePrSummaryWithFallback = (request: PrSummaryRequest): Promise<WrittenPrSummary> =>
  askInTurn(request, request.invoke)

/** Thrown if the user lets any agent write, and all of them fail. The message lists their reasons. */
export class NothingWritten extends Error {
  override name = 'NothingWritten'
}

/** Asks one agent after another for a text, until one succeeds. */
async function askInTurn<Text>(
  { projectLocation, language, ...settings }: WritingRequest,
  ask: (request: ToWriter) => Promise<Text>,
): Promise<Text & WrittenBy> {
  const { agentStatuses, provider } = settings
  const notes: string[] = []
  for (const agent of commitGenCandidates(agentStatuses, provider, settings)) {
    const selection = selectionFor(agent, settings)
    try {
      const text = await ask({
        projectLocation,
        agentKind: agent.kind,
        selection,
        ...(language && { language }),
      })
      return { ...text, provider: agent.kind, model: selection.model || 'default' }
    } catch (error) {
      // Don't try the next agent if there are open conflicts, because it would fail as well.
      if (provider !== 'auto' || isOfOpenConflicts(error)) throw error
      notes.push(`${agent.label}: ${translateErrorMessage(error)}`)
    }
  }
  throw new NothingWritten(notes.join(' | '))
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
  options?: UtilityTaskOptions,
): AgentStatus[] {
  return listUtilityTaskProviders(statuses, provider, commitGenTask.get, { ...options, requireOneShot: true })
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
