import * as z from 'zod'
import { create } from 'zustand'
import { lazy, nonEmpty, text } from '../../contracts/kit.ts'
import { AgentStatusSchema } from '../../contracts/records/agents/agentStatus.ts'
import { ProjectLocationSchema } from '../../contracts/records/projects/location.ts'
import { keepInSession } from '../../state/persistence/keepInSession.ts'

const RunSchema = lazy(() =>
  z.object({
    shellId: nonEmpty,
    label: text,
    purpose: z.enum(['login', 'install']),
    projectLocation: ProjectLocationSchema,
    /** Marks the end of its command in the output. */
    nonce: nonEmpty,
    /** Whose sign-in is watched besides. */
    agent: AgentStatusSchema.pick({ kind: true, envKind: true, envDistro: true, authState: true }).optional(),
  }),
)
export type LeftRun = z.infer<typeof RunSchema>

/**
 * The sign-in or installation that the user sees. Phones load a page anew while its user is on the page of the service, and
 * the code from there is wanted in the terminal that was left.
 */
export const useLeftRun = create<{ run?: LeftRun | undefined }>()(() => ({}))

keepInSession(
  useLeftRun,
  'quorvane-terminal-run',
  lazy(() => z.object({ run: RunSchema.optional() })),
)
