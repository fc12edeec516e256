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
  }),
)
export type LeftSignIn = z.infer<typeof SignInSchema>

/**
 * A sign-in whose user is on the page of the service. A phone may load ours anew meanwhile, and the address from there is
 * still to be pasted.
 */
export const leftSignIn = createTypedForm('mcp-sign-in', SignInSchema)
