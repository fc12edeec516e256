import * as z from 'zod'
import { flag, nonEmpty, text, textUnits } from '../../kit.ts'
import {
  type AgentProfile,
  AgentProfileSchema,
  ProfileEnvironmentSchema,
} from '../../records/agents/agentProfile.ts'
import {
  CrossagentMemoryEntryKeySchema,
  type CrossagentSelectionUsage,
  type RoutingOverride,
  TaskTagSchema,
} from '../../records/agents/modelPicks.ts'
import type { McpServerConfig } from '../../records/extensions/mcpServer.ts'
import {
  SettingsMutationOutcomeSchema,
  SettingsMutationSchema,
  SettingsSnapshotSchema,
} from '../../settings/settingsTransaction.ts'
import type { SettingsWrite } from '../../settings/settingsWrite.ts'
import { defineProcedureGroup, unchecked } from '../define.ts'

export const settingsProcedures = defineProcedureGroup('main-local', {
  getSharedSettings: { result: unchecked<unknown>() },
  /**
   * The change isn't validated here, because the host validates the changed settings key by key before it
   * stores them.
   */
  setSharedSettings: { payload: () => z.custom<SettingsWrite>() },
  settingsTransactionMutate: {
    payload: SettingsMutationSchema,
    result: SettingsMutationOutcomeSchema,
  },
  settingsTransactionSnapshot: { result: SettingsSnapshotSchema },
  /** The user's MCP servers with their secrets, to show or export them. The settings only have masks. */
  getMcpServersWithSecrets: { result: unchecked<McpServerConfig[]>() },
  /** Stores a secret setting of an agent, such as an API key. An empty text clears it. */
  setAgentSecretSetting: {
    payload: () =>
      z.object({
        agentKind: textUnits(1, 64),
        key: textUnits(1, 120),
        value: textUnits(0, 16_384),
      }),
  },

  /*
   * The next three procedures edit what the host remembers about which agent should get which task. They
   * return the whole list after the change.
   */
  removeCrossagentRoutingOverride: {
    payload: () => z.object({ tags: z.array(TaskTagSchema).min(1).max(5) }),
    result: unchecked<RoutingOverride[]>(),
  },
  removeCrossagentMemoryEntry: {
    payload: () => z.object({ entry: CrossagentMemoryEntryKeySchema }),
    result: unchecked<CrossagentSelectionUsage[]>(),
  },
  updateCrossagentMemoryEntryTags: {
    payload: () => z.object({ entry: CrossagentMemoryEntryKeySchema, tags: z.array(TaskTagSchema).max(5) }),
    result: unchecked<CrossagentSelectionUsage[]>(),
  },

  createProfile: { payload: AgentProfileSchema, result: unchecked<AgentProfile>() },
  setProfileEnvironment: {
    payload: () => z.object({ instanceId: nonEmpty, environment: ProfileEnvironmentSchema }),
    result: unchecked<AgentProfile>(),
  },
  confirmSupervisorSettingsEdits: {
    transport: 'supervisor',
    payload: () => z.object({ requestId: z.uuid(), ok: flag, error: text.optional() }),
  },
  setWindowChrome: {
    payload: () =>
      z.object({
        backgroundColor: nonEmpty,
        /** Color of the symbols on the window's own buttons, such as "Close". */
        symbolColor: nonEmpty,
        materialEnabled: flag,
        appearance: z.enum(['light', 'dark']),
      }),
    /** Whether the window actually got the system's translucent material. */
    result: unchecked<{ nativeCapable: boolean }>(),
  },
})
