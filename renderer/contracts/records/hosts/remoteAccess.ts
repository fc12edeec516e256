import * as z from 'zod'
import { flag, lazy, nonEmpty, text } from '../../kit.ts'

/** A device that was paired with this desktop. `connected` is absent when the host can't tell. */
export const RemoteAccessSessionSchema = lazy(() =>
  z.looseObject({
    id: nonEmpty,
    label: text.optional(),
    deviceType: text.optional(),
    /** What it may do. */
    role: z.enum(['operator', 'viewer']).optional().catch(undefined),
    createdAt: text.optional(),
    expiresAt: text,
    connected: flag.optional(),
    lastConnectedAt: text.optional(),
  }),
)
export type RemoteAccessSession = z.infer<typeof RemoteAccessSessionSchema>

/** Whether other devices can reach this desktop, at which addresses, and how the next one pairs. */
export const RemoteAccessPairingInfoSchema = lazy(() =>
  z.discriminatedUnion('status', [
    z.object({
      status: z.literal('disabled'),
      /** Why it isn't open, though the user has switched it on. */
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
      /** What the link allows. All windows show the same link. */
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
