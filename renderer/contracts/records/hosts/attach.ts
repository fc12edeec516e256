import * as z from 'zod'
import { parseUrl } from '../../helpers/parseUrl.ts'
import { lazy, textUnits } from '../../kit.ts'
import { PROTOCOL_VERSION } from '../../wire/names.ts'
import { HostCapabilitiesSchema } from './hostCapabilities.ts'

const MAX_URL_LENGTH = 8192

/**
 * Whether the value is an address without credentials, query or fragment. These would otherwise be part of
 * every request, and anybody can put them into a link.
 */
function isPlainHttpAddress(value: string): boolean {
  const url = parseUrl(value)
  return (
    url !== undefined &&
    (url.protocol === 'http:' || url.protocol === 'https:') &&
    !url.username &&
    !url.password &&
    !url.search &&
    !url.hash
  )
}

/**
 * The connection details of a host that runs without windows. The desktop shell passes them to the windows
 * that it opens for this host.
 */
export const StandaloneAttachInfoSchema = lazy(() =>
  z.strictObject({
    profileNamespace: textUnits(1, 4096),
    dataRoot: textUnits(1, 4096),
    endpoint: textUnits(1, MAX_URL_LENGTH).refine(
      isPlainHttpAddress,
      'must be a plain http or https address',
    ),
    ownerGeneration: z.guid(),
    remoteProtocolVersion: z.literal(PROTOCOL_VERSION),
    /** Contains the pairing token and, if there is one, the fingerprint of the certificate. */
    pairingUrl: textUnits(1, MAX_URL_LENGTH).refine((value) => URL.canParse(value), 'must be a URL'),
    capabilities: HostCapabilitiesSchema.optional(),
  }),
)
export type StandaloneAttachInfo = z.infer<typeof StandaloneAttachInfoSchema>

/** The address and pairing link of the desktop host's own loopback server. */
export const ManagedLoopbackBootstrapSchema = lazy(() => z.object({ endpoint: z.url(), pairingUrl: z.url() }))
export type ManagedLoopbackBootstrap = z.infer<typeof ManagedLoopbackBootstrapSchema>
