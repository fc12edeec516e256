import * as z from 'zod'
import { flag, lazy, nonEmpty, text } from '../../kit.ts'

export const ProfileVariableSchema = lazy(() =>
  z.object({
    value: text,
    sensitive: flag.default(false),
    /** With the mask as its value: the name under which the host has the secret, when that was another. */
    storedAs: nonEmpty.optional(),
  }),
)
export type ProfileVariable = z.infer<typeof ProfileVariableSchema>

export const ProfileEnvironmentSchema = lazy(() => z.record(nonEmpty, ProfileVariableSchema))
export type ProfileEnvironment = z.infer<typeof ProfileEnvironmentSchema>

/** An agent set up a second time, with a configuration and variables of its own. Open for what newer hosts add. */
export const AgentProfileSchema = lazy(() =>
  z.looseObject({
    id: nonEmpty,
    /** The agent kind that the profile runs. */
    driver: nonEmpty,
    displayName: text.optional(),
    /** Read with the driver's own schema, so that a driver we don't know keeps its configuration. */
    config: z.record(text, z.unknown()).default({}),
    /** Absent means on. */
    enabled: flag.optional(),
    environment: ProfileEnvironmentSchema.optional(),
  }),
)
export type AgentProfile = z.infer<typeof AgentProfileSchema>

/** A profile acts as an agent kind of its own. */
export function agentProfileKind(profile: Pick<AgentProfile, 'driver' | 'id'>): string {
  return `${profile.driver}:${profile.id}`
}
