import * as z from 'zod'
import { lazy, nonEmpty, text } from '../../kit.ts'
import { ProjectLocationSchema } from '../projects/location.ts'

/** A file that a page wants to load. `external` files are outside their project's folder. */
export const MediaSourceRequestSchema = z.object({
  access: z.enum(['project', 'external']),
  projectLocation: ProjectLocationSchema,
  path: nonEmpty,
  /** Set to save the file instead of showing it. The file may then be of any type. */
  disposition: z.literal('attachment').optional(),
})
export type MediaSourceRequest = z.infer<typeof MediaSourceRequestSchema>

/** Lets a page load one file for a limited time. `expiresAt` is an ISO date. */
export const MediaTicketRenewalSchema = lazy(() => z.looseObject({ ticket: nonEmpty, expiresAt: nonEmpty }))
export type MediaTicketRenewal = z.infer<typeof MediaTicketRenewalSchema>

export const MediaTicketSchema = lazy(() => MediaTicketRenewalSchema.extend({ contentType: text }))
export type MediaTicket = z.infer<typeof MediaTicketSchema>
