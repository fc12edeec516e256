import * as z from 'zod'
import { lazy, nonEmpty, text } from '../../kit.ts'
import { ProjectLocationSchema } from '../projects/location.ts'

/** A file to show in a page. `external` files lie outside their project's folder. */
export const MediaSourceRequestSchema = z.object({
  access: z.enum(['project', 'external']),
  projectLocation: ProjectLocationSchema,
  path: nonEmpty,
  /** To be saved, not shown: a file of any kind. */
  disposition: z.literal('attachment').optional(),
})
export type MediaSourceRequest = z.infer<typeof MediaSourceRequestSchema>

/** Lets a page load one file for a while; `expiresAt` is an ISO text. */
export const MediaTicketRenewalSchema = lazy(() => z.looseObject({ ticket: nonEmpty, expiresAt: nonEmpty }))
export type MediaTicketRenewal = z.infer<typeof MediaTicketRenewalSchema>

export const MediaTicketSchema = lazy(() => MediaTicketRenewalSchema.extend({ contentType: text }))
export type MediaTicket = z.infer<typeof MediaTicketSchema>
