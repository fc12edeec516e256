import * as z from 'zod'
import { flag, lazy, nonEmpty, text } from '../../kit.ts'
import { AgentProfileSchema, ProfileEnvironmentSchema } from './agentProfile.ts'

/** A change to the agent profiles of a paired host. */
export const AgentProfileCommandSchema = lazy(() => {
  const profile = { instanceId: nonEmpty }
  return z.discriminatedUnion('kind', [
    z.object({ kind: z.literal('create'), payload: z.record(text, z.unknown()) }),
    z.object({
      kind: z.literal('update'),
      ...profile,
      displayName: text.optional(),
      config: z.record(text, z.unknown()).optional(),
      enabled: flag.optional(),
    }),
    z.object({ kind: z.literal('set-environment'), ...profile, environment: ProfileEnvironmentSchema }),
    z.object({ kind: z.literal('remove'), ...profile }),
  ])
})
export type AgentProfileCommand = z.infer<typeof AgentProfileCommandSchema>

/** All profiles of the host, by id. After a command, they already include its change. */
export const AgentProfilesAnswerSchema = lazy(() =>
  z.looseObject({ profiles: z.record(nonEmpty, AgentProfileSchema) }),
)
export type AgentProfilesAnswer = z.infer<typeof AgentProfilesAnswerSchema>
