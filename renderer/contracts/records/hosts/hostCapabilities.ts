import * as z from 'zod'
import { flag, lazy } from '../../kit.ts'

const off = lazy(() => flag.default(false))

/** What a host can do for the windows that it serves. */
export const HostCapabilitiesSchema = lazy(() =>
  z.looseObject({
    /** Whether the host can open SSH connections to other machines. */
    ssh: off,
    /** Whether the host's windows can show web pages in a browser panel. */
    browserPanel: off,
    osNotifications: off,
    /** Whether the host can update itself when a client asks. */
    autoUpdate: off,
  }),
)
export type HostCapabilities = z.infer<typeof HostCapabilitiesSchema>

/** Used for hosts that declare no capabilities. */
export const DEFAULT_HOST_CAPABILITIES: HostCapabilities = {
  ssh: false,
  browserPanel: false,
  osNotifications: false,
  autoUpdate: false,
}
