import * as z from 'zod'
import { lazy, nonEmpty, text } from '../../kit.ts'
import { AcpRegistrySchema, InstalledAcpAgentSchema } from '../../records/agents/acpRegistry.ts'
import { AgentEnvironmentSchema } from '../../records/agents/agentEnvironment.ts'
import {
  AgentAccountAnswerSchema,
  AgentHookPluginStatusSchema,
  AgentProbeRequestSchema,
  AgentProbeResultSchema,
  AgentUpdateResultSchema,
  LatestAgentVersionSchema,
} from '../../records/agents/agentMaintenance.ts'
import {
  type AgentStatuses,
  AgentStatusesSchema,
  type AgentStatusScope,
  AgentStatusScopeSchema,
} from '../../records/agents/agentStatus.ts'
import { defineProcedureGroup, unchecked, VOID_RESULT } from '../define.ts'

const onAgent = lazy(() => z.object({ agentKind: nonEmpty }))

/** The environment of a status, as sign-in and updates name it. */
const statusEnvironment = () => ({
  envKind: z.enum(['windows', 'wsl', 'posix']).optional(),
  wslDistro: nonEmpty.optional(),
})
const signIn = () => ({ agentKind: nonEmpty, methodId: nonEmpty, ...statusEnvironment() })

const registryInstall = () => z.object({ agentId: nonEmpty, target: AgentEnvironmentSchema.optional() })
const installedAgents = () => z.object({ installed: z.array(InstalledAcpAgentSchema) })

const hookPlugin = () => onAgent.extend({ env: AgentEnvironmentSchema })
const hookPluginStatus = () => z.object({ status: AgentHookPluginStatusSchema })

const statuses = () =>
  z.object({ wslDistros: z.array(nonEmpty).default([]), scope: AgentStatusScopeSchema.optional() })

/** What agents may hand work to, and which models suit best. */
export type CrossagentRouting = {
  providers: { kind: string; label: string; execution: 'structured' | 'one-shot' }[]
  ranked: {
    provider: string
    model: { id: string; label: string }
    label: string
    reasoning?: string
    fast?: boolean
    rank: number
    learnedTags: { tag: string; count: number }[]
    source: 'manual-override' | 'tag-affinity' | 'crossagent-usage' | 'favorite' | 'agent-usage' | 'built-in'
    usageCount: number
  }[]
}

export const agentProcedures = defineProcedureGroup('supervisor', {
  getAgentStatuses: {
    args: (wslDistros?: readonly string[] | null) => ({ wslDistros: wslDistros ?? [] }),
    payload: statuses,
    result: unchecked<AgentStatuses>(),
  },
  refreshAgentStatuses: {
    args: (wslDistros?: readonly string[] | null, scope?: AgentStatusScope) => ({
      wslDistros: wslDistros ?? [],
      ...(scope && { scope }),
    }),
    payload: statuses,
    result: AgentStatusesSchema,
  },
  cancelAgentDiscovery: { result: unchecked<Pick<AgentStatuses, 'windows' | 'wsl'>>() },
  probeSelectedAgent: { payload: AgentProbeRequestSchema, result: AgentProbeResultSchema },
  getCrossagentRouting: { result: unchecked<CrossagentRouting>() },
  resolveAgentAccount: {
    payload: () => onAgent.extend({ wslDistros: z.array(text).optional() }),
    result: AgentAccountAnswerSchema,
  },
  /** The agent's own configured values, which hold where the user set nothing. */
  getAgentConfigDefaults: {
    payload: onAgent,
    result: () => z.object({ defaults: z.record(text, text) }),
  },
  getLatestAgentVersion: {
    payload: () =>
      onAgent.extend({
        npmPackage: z
          .object({
            name: nonEmpty,
            minVersion: nonEmpty.optional(),
            maxExclusiveMajor: z.int().positive().optional(),
          })
          .optional(),
      }),
    result: LatestAgentVersionSchema,
  },
  updateAgentBinary: {
    payload: () => onAgent.extend(statusEnvironment()).required({ envKind: true }),
    result: AgentUpdateResultSchema,
  },

  getAgentHookPluginStatuses: {
    payload: () => onAgent.extend({ envs: z.array(AgentEnvironmentSchema) }),
    result: () => z.array(AgentHookPluginStatusSchema),
  },
  installAgentHookPlugin: { payload: hookPlugin, result: hookPluginStatus },
  uninstallAgentHookPlugin: { payload: hookPlugin, result: hookPluginStatus },

  listAcpRegistry: { result: AcpRegistrySchema },
  installAcpRegistryAgent: { payload: registryInstall, result: installedAgents },
  updateAcpRegistryAgent: { payload: registryInstall, result: installedAgents },
  removeAcpRegistryAgent: { payload: () => z.object({ agentId: nonEmpty }), result: installedAgents },
  /** An empty value clears the variable. */
  setAcpRegistryAgentAuth: {
    payload: () => z.object({ agentId: nonEmpty, environment: z.record(nonEmpty, text) }),
    result: installedAgents,
  },
  authenticateAcpAgent: { payload: () => z.object(signIn()), result: VOID_RESULT },
  controlAcpAuthentication: {
    payload: () => {
      const operation = { version: z.literal(1), operationId: z.uuid() }
      return z.discriminatedUnion('action', [
        z.object({ ...operation, action: z.literal('start'), ...signIn() }),
        z.object({ ...operation, action: z.literal('cancel') }),
      ])
    },
  },
  logoutAcpAgent: { payload: () => onAgent.extend(statusEnvironment()), result: VOID_RESULT },
})
