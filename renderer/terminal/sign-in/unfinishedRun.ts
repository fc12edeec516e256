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
    /**
     * The random part of the marker that the command prints at its end. Identifies that marker in the output.
     */
    nonce: nonEmpty,
    /** Set if a successful sign-in can only be detected by the status of this agent. */
    agent: AgentStatusSchema.pick({ kind: true, envKind: true, envDistro: true, authState: true }).optional(),
  }),
)
export type UnfinishedRun = z.infer<typeof RunSchema>

/**
 * The sign-in or installation that the user sees. Kept across a reload, because phones may reload the page
 * while the user is on the service's website, and the user has to enter its code in the same terminal.
 */
export const useUnfinishedRun = create<{ run?: UnfinishedRun | undefined }>()(() => ({}))

keepInSession(
  useUnfinishedRun,
  'quorvane-terminal-run',
  lazy(() => z.object({ run: RunSchema.optional() })),
)
