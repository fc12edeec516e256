import * as z from 'zod'
import { lazy, nonEmpty, textUnits } from '../../kit.ts'

const trimmed = (max: number) => z.string().trim().pipe(textUnits(1, max))
const port = lazy(() => z.int().min(1).max(65_535))

/** How this desktop reaches a machine by SSH. */
export const SshConnectionSchema = lazy(() =>
  z.object({
    id: z.uuid(),
    label: trimmed(100),
    /** A leading hyphen would make an option of it on the command line. */
    target: trimmed(255).refine(
      (target) => /^(?!-)(?:[^\s@/:]+@)?[^\s@/:]+$/.test(target),
      'Enter an SSH host, alias, or user@host.',
    ),
    port: port.optional(),
    identityFile: trimmed(4096).optional(),
    authentication: z.enum(['system', 'password', 'private-key']).optional(),
    hostKeyFingerprint: z
      .string()
      .regex(/^SHA256:[A-Za-z0-9+/]{43}$/, 'Enter a valid SHA-256 SSH host key fingerprint.')
      .optional(),
  }),
)
export type SshConnection = z.infer<typeof SshConnectionSchema>

/** The far host as it can be reached from here while the connection stands. */
export const SshMachineSchema = lazy(() =>
  z.object({
    connectionId: z.uuid(),
    endpoint: z.url(),
    remotePort: port,
    pairingCredential: nonEmpty.optional(),
    /** Another version of the host runs there than this one would send. */
    versions: z.object({ running: nonEmpty, own: nonEmpty }).optional(),
  }),
)
export type SshMachine = z.infer<typeof SshMachineSchema>
