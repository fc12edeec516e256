import * as z from 'zod'
import { flag, lazy } from '../../kit.ts'

const off = lazy(() => flag.default(false))

/** What a host's machine can do for the windows it serves. */
export const HostCapabilitiesSchema = lazy(() =>
  z.looseObject({
    /** It can open SSH connections to other machines. */
    ssh: off,
    /** Its windows can show web pages of their own. */
    browserPanel: off,
    osNotifications: off,
    /** It can update itself when a client asks. */
    autoUpdate: off,
  }),
)
export type HostCapabilities = z.infer<typeof HostCapabilitiesSchema>

/** For hosts that declare nothing. */
export const DEFAULT_HOST_CAPABILITIES: HostCapabilities = {
  ssh: false,
  browserPanel: false,
  osNotifications: false,
  autoUpdate: false,
}
