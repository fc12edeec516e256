import type { CrossagentSelectionUsage } from '../../renderer/contracts/records/agents/modelPicks.ts'
import type { AgentSelection } from '../../renderer/contracts/records/threads/threadConfig.ts'
import type { HostContext } from '../hostContext.ts'
import { saveSettings } from '../settings/saveSettings.ts'
import { normalizeTag, type Wish } from './routing.ts'
import { tagsKey } from './routingOverrides.ts'

const MAX_ENTRIES = 200
const MAX_TAGS = 5
const MAX_TAG_LENGTH = 32

/**
 * Records which agent and model have completed a task, to rank them higher for later tasks. Only counts tasks
 * for which the lead agent named the agent or the model. If the host's own choices counted, the ranking would
 * confirm itself.
 */
export function withLearned(
  known: readonly CrossagentSelectionUsage[],
  { agentKind, model: modelId, effort, fast = false }: AgentSelection,
  wish: Wish,
  now = Date.now(),
): readonly CrossagentSelectionUsage[] {
  if (wish.role !== undefined || (!wish.agent && !wish.model)) return known
  const named = (wish.tags ?? []).map(normalizeTag).filter((tag) => tag && tag.length <= MAX_TAG_LENGTH)
  const tags = [...new Set(named)].slice(0, MAX_TAGS)
  const identity = JSON.stringify([agentKind, modelId, effort, fast, tagsKey(tags)])
  const isSame = (one: CrossagentSelectionUsage) =>
    JSON.stringify([one.agentKind, one.modelId, one.effort, one.fast, tagsKey(one.tags)]) === identity
  const entry: CrossagentSelectionUsage = {
    agentKind,
    modelId,
    ...(effort && { effort }),
    fast,
    count: (known.find(isSame)?.count ?? 0) + 1,
    lastUsedAt: now,
    ...(tags.length > 0 && { tags }),
    explicitFields: {
      provider: wish.agent !== undefined,
      model: wish.model !== undefined,
      effort: wish.effort !== undefined,
      fast: false,
    },
  }
  const others = known.filter((one) => !isSame(one))
  return [entry, ...others].toSorted((a, b) => b.lastUsedAt - a.lastUsedAt).slice(0, MAX_ENTRIES)
}

/** Records a selection in the host's settings. */
export function learnSelection(host: HostContext, selection: AgentSelection, wish: Wish): void {
  const current = host.settings.read()
  const learned = withLearned(current.crossagentSelectionUsage, selection, wish)
  if (learned !== current.crossagentSelectionUsage)
    saveSettings(host, { ...current, crossagentSelectionUsage: [...learned] })
}
