/*
 * Declares the calls that find, install, update and sign in agents, together with their hook
 * plugins and the ACP registry. Each row becomes a descriptor: `args`, where present, turns
 * positional arguments into a payload, and the payload schema then validates it and fills in
 * defaults. Rows take either a schema or a function that builds one, and such a function first
 * runs when the descriptor's schema is read. The helpers at the top hold the members that several
 * payloads share, so a change to one of them affects every row that uses it.
 */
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
import { operates, reads } from '../remoteRoute.ts'

/**
 * Used as a payload by itself and as the base of larger ones. `extend` returns a new schema, so
 * the members that one row adds don't appear in the others.
 */
const onAgent = lazy(() => z.object({ agentKind: nonEmpty }))

/** Whether the agent runs natively or inside WSL, with the same values as in the agent's status. */
const statusEnvironment = () => ({
  envKind: z.enum(['windows', 'wsl', 'posix']).optional(),
  wslDistro: nonEmpty.optional(),
})
/**
 * Returns plain members rather than a schema, so that they can be spread into a payload next to
 * other members, as the `start` action below does.
 */
const signIn = () => ({ agentKind: nonEmpty, methodId: nonEmpty, ...statusEnvironment() })

/**
 * Rows pass this function without calling it. Calling it in the table would build the schema as
 * soon as the module loads.
 */
const registryInstall = () => z.object({ agentId: nonEmpty, target: AgentEnvironmentSchema.optional() })
const installedAgents = () => z.object({ installed: z.array(InstalledAcpAgentSchema) })

const hookPlugin = () => onAgent.extend({ env: AgentEnvironmentSchema })
const hookPluginStatus = () => z.object({ status: AgentHookPluginStatusSchema })

/**
 * The default only replaces a missing list. Null would be refused, which is why the `args`
 * functions below turn it into an empty list first.
 */
const statuses = () =>
  z.object({ wslDistros: z.array(nonEmpty).default([]), scope: AgentStatusScopeSchema.optional() })

/**
 * The agents to which an agent can delegate tasks, and the models that suit these tasks best. `providers`
 * also lists agents that the user has excluded, so that they can be included again.
 */
export type CrossagentRouting = {
  /**
   * The descriptor of `getCrossagentRouting` has no schema for this type, so a change here affects
   * type checks but no validation in `parseArgs` or `resultSchema`.
   */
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
    // Callers pass the list itself, not an object. Both `getAgentStatuses()` and
    // `getAgentStatuses(null)` give the payload `{ wslDistros: [] }`.
    args: (wslDistros?: readonly string[] | null) => ({ wslDistros: wslDistros ?? [] }),
    payload: statuses,
    result: unchecked<AgentStatuses>(),
  },
  refreshAgentStatuses: {
    // Spreading undefined adds nothing, so without a scope the payload has no `scope` member:
    // `refreshAgentStatuses(['Ubuntu'])` gives `{ wslDistros: ['Ubuntu'] }`.
    args: (wslDistros?: readonly string[] | null, scope?: AgentStatusScope) => ({
      wslDistros: wslDistros ?? [],
      ...(scope && { scope }),
    }),
    payload: statuses,
    result: AgentStatusesSchema,
    remote: operates('desktop', { timeout: 'long', mutation: true, family: 'agent-maintenance' }),
  },
  cancelAgentDiscovery: { result: unchecked<Pick<AgentStatuses, 'windows' | 'wsl'>>() },
  probeSelectedAgent: { payload: AgentProbeRequestSchema, result: AgentProbeResultSchema },
  getCrossagentRouting: { result: unchecked<CrossagentRouting>() },
  resolveAgentAccount: {
    // There is no default here, so a missing list stays missing, unlike in the payload of the
    // status calls, where it becomes an empty list.
    payload: () => onAgent.extend({ wslDistros: z.array(text).optional() }),
    result: AgentAccountAnswerSchema,
    remote: reads('desktop'),
  },
  /** The values in the agent's own configuration. They apply where the user has set nothing in the app. */
  getAgentConfigDefaults: {
    payload: onAgent,
    result: () => z.object({ defaults: z.record(text, text) }),
    remote: reads('desktop'),
  },
  getLatestAgentVersion: {
    // The whole `npmPackage` member may be missing, but if it is present it needs a name.
    // `maxExclusiveMajor` must be a whole number of at least 1, so 0 is refused.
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
    remote: reads('desktop'),
  },
  updateAgentBinary: {
    // `statusEnvironment` makes both of its members optional. An update must say where the agent
    // runs, so `envKind` becomes mandatory again, while `wslDistro` stays optional.
    payload: () => onAgent.extend(statusEnvironment()).required({ envKind: true }),
    result: AgentUpdateResultSchema,
    remote: operates('desktop', { timeout: 'long', mutation: true, family: 'agent-maintenance' }),
  },

  getAgentHookPluginStatuses: {
    payload: () => onAgent.extend({ envs: z.array(AgentEnvironmentSchema) }),
    result: () => z.array(AgentHookPluginStatusSchema),
    remote: reads('desktop'),
  },
  installAgentHookPlugin: {
    payload: hookPlugin,
    result: hookPluginStatus,
    remote: operates('desktop', { mutation: true }),
  },
  uninstallAgentHookPlugin: {
    payload: hookPlugin,
    result: hookPluginStatus,
    remote: operates('desktop', { mutation: true }),
  },

  listAcpRegistry: {
    result: AcpRegistrySchema,
    remote: operates('desktop', { timeout: 'long', mutation: true, family: 'agent-maintenance' }),
  },
  installAcpRegistryAgent: {
    payload: registryInstall,
    result: installedAgents,
    remote: operates('desktop', { timeout: 'long', mutation: true, family: 'agent-maintenance' }),
  },
  updateAcpRegistryAgent: {
    payload: registryInstall,
    result: installedAgents,
    remote: operates('desktop', { timeout: 'long', mutation: true, family: 'agent-maintenance' }),
  },
  removeAcpRegistryAgent: {
    payload: () => z.object({ agentId: nonEmpty }),
    result: installedAgents,
    remote: operates('desktop', { timeout: 'long', mutation: true, family: 'agent-maintenance' }),
  },
  /** Sets the environment variables with which the agent signs in. An empty value removes the variable. */
  setAcpRegistryAgentAuth: {
    // Names must not be empty, but values may be, because an empty value is the request to remove
    // a variable.
    payload: () => z.object({ agentId: nonEmpty, environment: z.record(nonEmpty, text) }),
    result: installedAgents,
    remote: operates('desktop', { mutation: true }),
  },
  authenticateAcpAgent: {
    payload: () => z.object(signIn()),
    result: VOID_RESULT,
    remote: operates('desktop', { timeout: 'long', mutation: true, family: 'agent-maintenance' }),
  },
  controlAcpAuthentication: {
    payload: () => {
      // Both actions carry an operation id that the caller supplies, so a `cancel` can name the
      // operation that an earlier `start` began.
      const operation = { version: z.literal(1), operationId: z.uuid() }
      // `action` selects the schema. `start` also needs the agent and the sign-in method, while
      // `cancel` needs nothing beyond the operation, and other members passed with it are dropped.
      return z.discriminatedUnion('action', [
        z.object({ ...operation, action: z.literal('start'), ...signIn() }),
        z.object({ ...operation, action: z.literal('cancel') }),
      ])
    },
  },
  logoutAcpAgent: {
    payload: () => onAgent.extend(statusEnvironment()),
    result: VOID_RESULT,
    remote: operates('desktop', { mutation: true }),
  },
})
