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
    /** In milliseconds. */
    startedAt: z.number(),
  }),
)
export type LeftSignIn = z.infer<typeof SignInSchema>

/** Hosts end a sign-in then. */
const LIMIT_MS = 15 * 60_000

/**
 * A sign-in whose user is on the page of the service. A phone may load ours anew meanwhile, and the address from there is
 * still to be pasted.
 */
export const leftSignIn = createTypedForm('mcp-sign-in', SignInSchema)

export function readLeftSignIn(place: string): LeftSignIn | undefined {
  const left = leftSignIn.read(place)
  return left && Date.now() < left.startedAt + LIMIT_MS ? left : undefined
}
