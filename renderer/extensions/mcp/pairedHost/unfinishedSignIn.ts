import * as z from 'zod'
import { lazy, nonEmpty, text } from '../../../contracts/kit.ts'
import { McpServerScopeSchema } from '../../../contracts/records/extensions/mcpSettings.ts'
import { createTypedForm } from '../../../state/persistence/createTypedForm.ts'

const SignInSchema = lazy(() =>
  z.object({
    scope: McpServerScopeSchema,
    server: z.object({ id: nonEmpty, name: text }),
    flowId: nonEmpty,
    authorizationUrl: nonEmpty,
    /** A timestamp in milliseconds. */
    startedAt: z.number(),
  }),
)
export type UnfinishedSignIn = z.infer<typeof SignInSchema>

/** Hosts cancel a sign-in after this time. */
const LIMIT_MS = 15 * 60_000

/**
 * A sign-in that is in progress on the service's website. It is kept, because a phone may reload this page
 * meanwhile, and the user still has to paste the resulting address.
 */
export const unfinishedSignIn = createTypedForm('mcp-sign-in', SignInSchema)

export function readUnfinishedSignIn(place: string): UnfinishedSignIn | undefined {
  const left = unfinishedSignIn.read(place)
  return left && Date.now() < left.startedAt + LIMIT_MS ? left : undefined
}
