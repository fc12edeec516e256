import * as z from 'zod'
import { lazy, nonEmpty, text } from '../../kit.ts'
import { PROTOCOL_VERSION } from '../../wire/names.ts'

const CapabilitySchema = lazy(() => z.looseObject({ versions: z.array(z.number()).optional() }))

/** What a host tells about itself before anything else is asked of it. */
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
  }),
)
export type HostEnvironmentDescriptor = z.infer<typeof HostEnvironmentSchema>

/** Whether a host offers a capability in a version that this client speaks. */
export function declaresCapability(
  host: Pick<HostEnvironmentDescriptor, 'capabilities'>,
  name: string,
  version = 1,
): boolean {
  const declared = Object.hasOwn(host.capabilities, name) ? host.capabilities[name] : undefined
  return declared?.versions?.includes(version) === true
}
