import * as z from 'zod'
import { lazy, nonEmpty, text } from '../../kit.ts'
import { PROTOCOL_VERSION } from '../../wire/names.ts'

const CapabilitySchema = lazy(() => z.looseObject({ versions: z.array(z.number()).optional() }))

export const HostIdentitySchema = lazy(() =>
  z.object({
    /** The public half of the key that proves the host's `desktopId`: P-256 as SPKI, in Base64. */
    key: nonEmpty,
    /** Identifies one run of the host: changes whenever the host starts. */
    run: nonEmpty,
    /** Distinguishes this host from one that runs on a copy of its data, and therefore has the same `key`. */
    place: nonEmpty,
  }),
)
export type HostIdentity = z.infer<typeof HostIdentitySchema>

/** Describes a host. Clients read this before they make any other request. */
export const HostEnvironmentSchema = lazy(() =>
  z.looseObject({
    protocolVersion: z.literal(PROTOCOL_VERSION),
    desktopId: nonEmpty,
    label: text,
    appVersion: text,
    platform: text.optional(),
    hostMode: text.optional(),
    auth: z.looseObject({ scopes: z.array(text).default([]) }),
    capabilities: z.record(text, CapabilitySchema).default({}),
    /** Absent on older hosts. */
    identity: HostIdentitySchema.optional().catch(undefined),
  }),
)
export type HostEnvironmentDescriptor = z.infer<typeof HostEnvironmentSchema>

/** Whether a host supports a capability in the given version. */
export function declaresCapability(
  host: Pick<HostEnvironmentDescriptor, 'capabilities'>,
  name: string,
  version = 1,
): boolean {
  const declared = Object.hasOwn(host.capabilities, name) ? host.capabilities[name] : undefined
  return declared?.versions?.includes(version) === true
}
