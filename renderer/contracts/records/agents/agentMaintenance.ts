import * as z from 'zod'
import { flag, lazy, nonEmpty, text, textUnits } from '../../kit.ts'
import { AgentEnvironmentSchema } from './agentEnvironment.ts'
import { AgentStatusSchema, GlobalPackageManagerSchema, ProviderMetadataSchema } from './agentStatus.ts'

/* What hosts return when they check, update or extend the agents on their machine. */

const probe = () => ({ version: z.literal(1), agentKind: textUnits(1, 128) })

export const AgentProbeRequestSchema = lazy(() => z.strictObject(probe()))
export type AgentProbeRequest = z.infer<typeof AgentProbeRequestSchema>

/** The status is null when the host does not know the agent. */
export const AgentProbeResultSchema = lazy(() =>
  z.strictObject({ ...probe(), environment: z.literal('native'), status: AgentStatusSchema.nullable() }),
)
export type AgentProbeResult = z.infer<typeof AgentProbeResultSchema>

export const AgentHookPluginStatusSchema = lazy(() =>
  z.object({
    agentKind: nonEmpty,
    env: AgentEnvironmentSchema,
    supported: flag,
    installed: flag,
    version: text.optional(),
    bundledVersion: text,
    canUninstall: flag,
    /** Why the host can't install or change the hook plugin for this agent. */
    reason: text.optional(),
  }),
)
export type AgentHookPluginStatus = z.infer<typeof AgentHookPluginStatusSchema>

export const AgentUpdateResultSchema = lazy(() =>
  z.object({
    ok: flag,
    output: text.optional(),
    /** How the host updated the agent. `unsupported` if no method applies. */
    strategy: z
      .enum(['built-in', ...GlobalPackageManagerSchema.options, 'brew', 'winget', 'installer', 'unsupported'])
      .optional(),
  }),
)
export type AgentUpdateResult = z.infer<typeof AgentUpdateResultSchema>

export const LatestAgentVersionSchema = lazy(() =>
  z.object({
    version: nonEmpty.optional(),
    source: z.enum(['npm', 'homebrew-cask', 'version-url', 'unknown']).optional(),
  }),
)
export type LatestAgentVersion = z.infer<typeof LatestAgentVersionSchema>

export const AgentAccountAnswerSchema = lazy(() => z.object({ account: ProviderMetadataSchema.optional() }))
