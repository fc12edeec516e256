import * as z from 'zod'
import { lazy, text } from '../../../contracts/kit.ts'
import { createTypedForm } from '../../../state/persistence/createTypedForm.ts'

/** Unsaved input for a machine that this desktop should reach over SSH. */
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

/**
 * Unsaved input for a machine that a host should reach over SSH, keyed by host and, for a machine that is
 * being edited, its id.
 */
export const typedEnvironment = createTypedForm(
  'environment',
  lazy(() => z.object({ label: text, target: text, port: text, credentialRef: text })),
)
