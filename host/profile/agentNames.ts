import type { AgentStatusReport } from '../../renderer/contracts/records/agents/agentStatusReport.ts'
import {
  isGenericAgentKind,
  normalizeProviderKind,
} from '../../renderer/contracts/records/agents/providerKind.ts'
import { MODEL_KEY_SEPARATOR } from '../../renderer/contracts/records/usage/activityDays.ts'

/** Display names of agents and models. Removed ones fall back to their id. */
export function createAgentNames({ windows }: Pick<AgentStatusReport, 'windows'>) {
  const statusOf = (kind: string) => windows.find((status) => status.kind === kind)
  return {
    agent: (kind: string) => statusOf(kind)?.label ?? kind,
    model(kind: string, model: string) {
      const models = [kind, providerOf(kind)].flatMap((each) => statusOf(each)?.capabilities.models ?? [])
      return models.find(({ id }) => id === model)?.label ?? model
    },
  }
}

export type AgentNames = ReturnType<typeof createAgentNames>

/**
 * Returns the agent of an account. Several accounts of the same agent differ in the part after the colon, as
 * in `claude:work`.
 */
export const providerOf = (account: string): string =>
  isGenericAgentKind(account) ? account : normalizeProviderKind(account)

export const modelKey = (account: string, model: string): string =>
  `${providerOf(account)}${MODEL_KEY_SEPARATOR}${model}`
