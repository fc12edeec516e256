import * as z from 'zod'
import { lazy, nonEmpty, text } from '../../kit.ts'

const port = lazy(() => z.int().min(1).max(65_535))

export const DetectedPortSchema = z.looseObject({
  port,
  /** `http` if the host knows that the port serves web pages. */
  protocol: text.optional(),
  label: text.optional(),
})
export type DetectedPort = z.infer<typeof DetectedPortSchema>

/** A port of the host's machine that other machines can reach at `listenPort`. */
export const PortForwardSchema = lazy(() =>
  z.looseObject({ id: nonEmpty, targetPort: port, listenPort: port }),
)
export type PortForward = z.infer<typeof PortForwardSchema>

export const HostPortsSchema = z.looseObject({
  detected: z.array(DetectedPortSchema),
  forwards: z.array(PortForwardSchema),
})
export type HostPorts = z.infer<typeof HostPortsSchema>

/** A path on the host that opens the forwarded port in a browser. */
export const PortForwardEntrySchema = lazy(() => z.looseObject({ enterPath: nonEmpty }))
export type PortForwardEntry = z.infer<typeof PortForwardEntrySchema>

export const StartedPortForwardSchema = z.looseObject({
  forward: PortForwardSchema,
  enterPath: nonEmpty.optional(),
  /** A program other than a browser must send this header line with its requests to the forwarded port. */
  connectTicket: nonEmpty.optional(),
})
export type StartedPortForward = z.infer<typeof StartedPortForwardSchema>
