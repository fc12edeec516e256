import * as z from 'zod'
import { flag, lazy, nonEmpty, text } from '../../kit.ts'

/** A device that was paired with this desktop. `connected` is absent if the host doesn't know. */
export const RemoteAccessSessionSchema = lazy(() =>
  z.looseObject({
    id: nonEmpty,
    label: text.optional(),
    deviceType: text.optional(),
    /** What the device may do. */
    role: z.enum(['operator', 'viewer']).optional().catch(undefined),
    createdAt: text.optional(),
    expiresAt: text,
    connected: flag.optional(),
    lastConnectedAt: text.optional(),
  }),
)
export type RemoteAccessSession = z.infer<typeof RemoteAccessSessionSchema>

/** Whether other devices can reach this desktop, at which addresses, and how to pair the next one. */
export const RemoteAccessPairingInfoSchema = lazy(() =>
  z.discriminatedUnion('status', [
    z.object({
      status: z.literal('disabled'),
      /** Why remote access isn't available, although the user has enabled it. */
      failure: z.object({ code: text.optional(), message: text }).optional(),
    }),
    z.object({ status: z.literal('starting') }),
    z.object({
      status: z.literal('ready'),
      httpBaseUrl: z.url(),
      localHttpBaseUrl: z.url(),
      loopbackHttpBaseUrl: z.url().optional(),
      lanHttpBaseUrl: z.url().optional(),
      tailnetHttpBaseUrl: z.url().optional(),
      tailscaleHttpBaseUrl: z.url().optional(),
      wsBaseUrl: z.url(),
      pairingUrl: z.url(),
      pairingExpiresAt: text,
      /** The role that the pairing link grants. All windows show the same link. */
      pairingRole: z.enum(['operator', 'viewer']),
      sessions: z.array(RemoteAccessSessionSchema),
    }),
  ]),
)
export type RemoteAccessPairingInfo = z.infer<typeof RemoteAccessPairingInfoSchema>

export const TailscaleStatusSchema = lazy(() =>
  z.object({
    daemon: z.enum(['running', 'not-installed', 'not-running', 'needs-login']),
    serveActive: flag,
    httpsUrl: text.optional(),
    message: text.optional(),
  }),
)
export type TailscaleStatus = z.infer<typeof TailscaleStatusSchema>
