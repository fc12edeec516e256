import * as z from 'zod'
import { lazy, text } from '../../../contracts/kit.ts'
import { createTypedForm } from '../../../state/persistence/createTypedForm.ts'

/** A machine that this desktop is to reach over SSH. */
export const typedSshMachine = createTypedForm(
  'ssh-machine',
  lazy(() =>
    z.object({
      label: text,
      target: text,
      portText: text,
      authentication: z.enum(['default', 'identity']),
      identityFile: text,
    }),
  ),
)

/** One that a host is to reach, by host. */
export const typedEnvironment = createTypedForm(
  'environment',
  lazy(() => z.object({ label: text, target: text, port: text, credentialRef: text })),
)
