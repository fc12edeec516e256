import * as z from 'zod'
import { lazy, nonEmpty, text } from '../../kit.ts'
import { SshConnectionSchema, SshMachineSchema } from './sshConnection.ts'

/* Machines to which a host connects by SSH, and on which it installs and runs another host. */

/**
 * Identifies a version of an environment's record. Clients don't interpret it, and send it back with every
 * change, so that the host can detect changes by others.
 */
const revision = lazy(() => z.union([text, z.number()]))

export const ManagedEnvironmentSchema = lazy(() =>
  z.looseObject({
    environmentId: nonEmpty,
    revision,
    label: text,
    target: text,
    port: z.number().nullish(),
    credentialRef: text.nullish(),
    /** Whether the user wants this machine to be connected. `state` shows whether it is. */
    desired: z.enum(['enabled', 'disabled']),
    /** `connected`, or the reason why the machine isn't connected. */
    state: text,
    trust: z.looseObject({ state: text }),
    lastError: z.looseObject({ message: text }).nullish(),
    versions: SshMachineSchema.shape.versions,
  }),
)
export type ManagedEnvironment = z.infer<typeof ManagedEnvironmentSchema>

const settings = () => {
  const { label, target, port } = SshConnectionSchema.shape
  return { label, target, port: port.nullable(), credentialRef: nonEmpty.nullish() }
}

export const EnvironmentCreateSchema = lazy(() => z.object(settings()))
export type EnvironmentCreate = z.input<typeof EnvironmentCreateSchema>

const revised = { expectedRevision: revision }

/**
 * The input of calls that change the SSH connection to a machine. `expectedRevision` is the version that the
 * client has read. The host refuses the call if the connection was edited since.
 */
export const EnvironmentRevisionSchema = lazy(() => z.object(revised))
export type EnvironmentRevision = z.infer<typeof EnvironmentRevisionSchema>

export const EnvironmentUpdateSchema = lazy(() =>
  z.object({
    ...revised,
    patch: z.object({ ...settings(), desired: z.enum(['enabled', 'disabled']) }).partial(),
  }),
)
export type EnvironmentUpdate = z.input<typeof EnvironmentUpdateSchema>

export const EnvironmentTrustSchema = lazy(() => z.object({ ...revised, fingerprint: nonEmpty }))
export type EnvironmentTrust = z.infer<typeof EnvironmentTrustSchema>

export const EnvironmentAdoptionSchema = lazy(() => z.object({ ...revised, legacyConnectionId: nonEmpty }))
export type EnvironmentAdoption = z.infer<typeof EnvironmentAdoptionSchema>

/** The SSH host key that the machine presents now. */
export const EnvironmentTrustProbeSchema = lazy(() => z.looseObject({ fingerprint: nonEmpty }))
export type EnvironmentTrustProbe = z.infer<typeof EnvironmentTrustProbeSchema>

/** The details with which a client pairs with a host that was installed on another machine. */
export const EnvironmentPairingSchema = z.looseObject({
  endpoint: nonEmpty,
  childDesktopId: nonEmpty,
  pairingCredential: nonEmpty,
})
export type EnvironmentPairing = z.infer<typeof EnvironmentPairingSchema>
