/*
 * Answers the client's requests about crossagent routing: it reports the ranked helpers and edits
 * what is stored in the settings. Remembered selections have no id, so a client sends back an
 * entry's own fields and `editMemory` compares them through `identity`. Both edits then return the
 * whole new list.
 */
import type {
  CrossagentMemoryEntryKey,
  CrossagentSelectionUsage,
} from '../../renderer/contracts/records/agents/modelPicks.ts'
import type { AgentRegistry } from '../agents/agentRegistry.ts'
import type { HostContext } from '../hostContext.ts'
import { procedure, type Procedure } from '../http/procedure.ts'
import { saveSettings } from '../settings/saveSettings.ts'
import { helperAgents, rankHelpers } from './routing.ts'
import { removeRoutingOverride, tagsKey } from './routingOverrides.ts'

export function createRoutingProcedures(host: HostContext, agents: AgentRegistry): Procedure[] {
  function editMemory(
    key: CrossagentMemoryEntryKey,
    edit: (entry: CrossagentSelectionUsage) => CrossagentSelectionUsage[],
  ): CrossagentSelectionUsage[] {
    const settings = host.settings.read()
    // `flatMap` lets one pass do both edits: an empty array drops the entry, an array of one
    // replaces it. If nothing matches, the list is saved with the same entries.
    const crossagentSelectionUsage = settings.crossagentSelectionUsage.flatMap((entry) =>
      identity(entry) === identity(key) ? edit(entry) : entry,
    )
    saveSettings(host, { ...settings, crossagentSelectionUsage })
    return crossagentSelectionUsage
  }
  return [
    procedure('getCrossagentRouting', () => {
      const settings = host.settings.read()
      const statuses = agents.report().windows
      // Includes agents that the user has excluded, so that they can be included again.
      const all = helperAgents(statuses, {
        ...settings,
        crossagentPausedProviders: [],
        crossagentHiddenModels: {},
      })
      return {
        ...rankHelpers(helperAgents(statuses, settings), settings),
        providers: all.map(({ kind, label }) => ({ kind, label, execution: 'structured' as const })),
      }
    }),
    procedure('removeCrossagentRoutingOverride', ({ tags }) => removeRoutingOverride(host, tags)),
    procedure('removeCrossagentMemoryEntry', ({ entry }) => editMemory(entry, () => [])),
    procedure('updateCrossagentMemoryEntryTags', ({ entry, tags }) =>
      editMemory(entry, (found) => [{ ...found, tags }]),
    ),
  ]
}

/**
 * JSON writes an undefined array element as `null`, so a missing `effort` or `fast` equals one
 * that is null. Tags compare as a set.
 */
const identity = ({ agentKind, modelId, effort, fast, tags }: CrossagentMemoryEntryKey) =>
  JSON.stringify([agentKind, modelId, effort, fast, tagsKey(tags)])
