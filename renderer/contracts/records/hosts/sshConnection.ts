import * as z from 'zod'
import { lazy, nonEmpty, textUnits } from '../../kit.ts'

const trimmed = (max: number) => z.string().trim().pipe(textUnits(1, max))
const port = lazy(() => z.int().min(1).max(65_535))

/** How this desktop connects to a machine by SSH. */
export const SshConnectionSchema = lazy(() =>
  z.object({
    id: z.uuid(),
    label: trimmed(100),
    /** Must not start with a hyphen, or the `ssh` command would take it for an option. */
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

/** A host on another machine, at the address where it can be reached while the SSH connection is open. */
export const SshMachineSchema = lazy(() =>
  z.object({
    connectionId: z.uuid(),
    endpoint: z.url(),
    remotePort: port,
    pairingCredential: nonEmpty.optional(),
    /** Set if the running host has another version than the one that this desktop would install. */
    versions: z.object({ running: nonEmpty, own: nonEmpty }).optional(),
  }),
)
export type SshMachine = z.infer<typeof SshMachineSchema>
