import * as z from 'zod'
import { lazy, nonEmpty } from '../../kit.ts'
import type { ProjectLocation } from '../projects/location.ts'

/** Where on a machine an agent runs: natively, or inside a WSL distribution. */
export const AgentEnvironmentSchema = lazy(() =>
  z.discriminatedUnion('kind', [
    z.object({ kind: z.literal('native') }),
    z.object({ kind: z.literal('wsl'), distro: nonEmpty }),
  ]),
)
export type AgentEnvironment = z.infer<typeof AgentEnvironmentSchema>

export const NATIVE_ENVIRONMENT: AgentEnvironment = { kind: 'native' }

export function agentEnvironmentKey(environment: AgentEnvironment): string {
  return environment.kind === 'wsl' ? `wsl:${environment.distro}` : 'native'
}

export function locationEnvironment(location: ProjectLocation): AgentEnvironment {
  return location.kind === 'wsl' ? { kind: 'wsl', distro: location.distro } : NATIVE_ENVIRONMENT
}

/**
 * Returns where this agent runs: natively or in a WSL distribution. Only a status from inside WSL has
 * `envDistro`.
 */
export function agentStatusEnvironment(status: {
  envKind?: string | undefined
  envDistro?: string | undefined
}): AgentEnvironment {
  return status.envKind === 'wsl' && status.envDistro
    ? { kind: 'wsl', distro: status.envDistro }
    : NATIVE_ENVIRONMENT
}
