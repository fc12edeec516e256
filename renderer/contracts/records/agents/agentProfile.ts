import * as z from 'zod'
import { flag, lazy, nonEmpty, text } from '../../kit.ts'

export const ProfileVariableSchema = lazy(() =>
  z.object({
    value: text,
    sensitive: flag.default(false),
    /**
     * Sent with a mask as the `value`: the name under which the host stores the secret. The host then finds
     * the secret even if the user has renamed the variable.
     */
    storedAs: nonEmpty.optional(),
  }),
)
export type ProfileVariable = z.infer<typeof ProfileVariableSchema>

export const ProfileEnvironmentSchema = lazy(() => z.record(nonEmpty, ProfileVariableSchema))
export type ProfileEnvironment = z.infer<typeof ProfileEnvironmentSchema>

/**
 * Another configuration of an agent, with its own settings and environment variables. Keeps unknown members,
 * which newer hosts may have added.
 */
export const AgentProfileSchema = lazy(() =>
  z.looseObject({
    id: nonEmpty,
    /** The kind of agent that runs with this profile. */
    driver: nonEmpty,
    displayName: text.optional(),
    /**
     * Any object is valid here. The schema for the kind of agent validates it later, so that the
     * configuration of an unknown kind isn't lost.
     */
    config: z.record(text, z.unknown()).default({}),
    /** Whether the profile is enabled. Absent means yes. */
    enabled: flag.optional(),
    environment: ProfileEnvironmentSchema.optional(),
  }),
)
export type AgentProfile = z.infer<typeof AgentProfileSchema>

/** Returns the agent kind under which a profile is used. Each profile is treated like a separate agent. */
export function agentProfileKind(profile: Pick<AgentProfile, 'driver' | 'id'>): string {
  return `${profile.driver}:${profile.id}`
}
