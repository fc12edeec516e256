import {
  completeUtilityTaskSelection,
  findMiniModelId,
  listUtilityTaskProviders,
  resolveUtilityTaskModel,
  type UtilityTaskChoice,
  type UtilityTaskModel,
  type UtilityTaskOptions,
} from '../../../agents/utilityTask.ts'
import { titleTask } from '../../../agents/utilityTaskDefaults.ts'
import type { ProcedurePayload } from '../../../contracts/procedures/catalogue.ts'
import type { Reader } from '../../../contracts/records/agents/agentsAllowedToRead.ts'
import type { AgentStatus } from '../../../contracts/records/agents/agentStatus.ts'
import type { ProjectLocation } from '../../../contracts/records/projects/location.ts'
import type { ModelSelection } from '../../../contracts/records/threads/threadConfig.ts'
import { errorText } from '../../../frame/text/errorText.ts'
import { resolveFastForModel } from '../../../agents/threadConfig/threadConfigFields.ts'

export type TitleRequest = {
  projectLocation: ProjectLocation
  agentStatuses: readonly AgentStatus[]
  /** `auto`, or the only agent that may write the title. */
  provider: string
  prompt: string
  /**
   * The agents that receive the prompt for other reasons than the title. If all of them use models on the
   * user's own machine, `auto` must not send the prompt to a company to get a title.
   */
  readers?: readonly Reader[]
  selection?: ModelSelection | undefined
  model?: string
  effort?: string
  fast?: boolean
  /** Undefined for English. */
  language?: string | undefined
  disabledAgents?: readonly string[]
  invoke: (request: ProcedurePayload<'generateTitle'>) => Promise<{ title: string }>
}

/** Asks one agent after another for a title, until one succeeds. */
export async function runTitleGeneration(request: TitleRequest): Promise<string> {
  const { projectLocation, agentStatuses, provider, prompt, language, invoke } = request
  const candidates = listTitleProviders(agentStatuses, provider, request)
  if (candidates.length === 0) throw new Error('No agent available to generate title')

  const failures: string[] = []
  for (const agent of candidates) {
    try {
      const { title } = await invoke({
        projectLocation,
        agentKind: agent.kind,
        prompt,
        selection: selectionFor(agent, request),
        ...(language && { language }),
      })
      return title
    } catch (error) {
      if (provider !== 'auto') throw error instanceof Error ? error : new Error(errorText(error))
      failures.push(`${agent.label}: ${errorText(error)}`)
    }
  }
  throw new Error(`Auto title generation failed. ${failures.join(' | ')}`)
}

export function listTitleProviders(
  statuses: readonly AgentStatus[],
  provider: string,
  options?: UtilityTaskOptions,
): AgentStatus[] {
  return listUtilityTaskProviders(statuses, provider, titleTask.get, { ...options, requireOneShot: true })
}

export function resolveTitleModel(agent: AgentStatus, model: string, effort: string): UtilityTaskModel {
  return resolveUtilityTaskModel(agent, model, effort, titleTask.get, {
    modelIds: (status, defaults) => [defaults?.model, findMiniModelId(status)],
    efforts: (_status, defaults, available) => [defaults?.effort, 'low', available[0]],
  })
}

function selectionFor(agent: AgentStatus, request: TitleRequest): ModelSelection {
  const { selection, model = '', effort = '', fast = false } = request
  const resolve = (choice: UtilityTaskChoice): UtilityTaskChoice => {
    const resolved = resolveTitleModel(agent, choice.model, choice.effort)
    return {
      model: resolved.model,
      effort: resolved.effort,
      fast: resolveFastForModel(agent, resolved.model, choice.fast),
    }
  }
  return completeUtilityTaskSelection(selection, { model, effort, fast }, resolve)
}
