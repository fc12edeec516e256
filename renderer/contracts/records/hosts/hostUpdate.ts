/*
 * Describes how far a host's own update has got, with one variant of `status` for each stage.
 * `status` may be null or missing, so check it before reading its `type`. Fields that aren't
 * listed here survive parsing.
 */
import * as z from 'zod'
import { text } from '../../kit.ts'

/** The progress of a host that is updating itself to a new version. */
export const HostUpdateStateSchema = z.looseObject({
  currentVersion: text.optional(),
  status: z
    .discriminatedUnion('type', [
      z.looseObject({ type: z.literal('checking') }),
      z.looseObject({ type: z.literal('update-available'), version: text.optional() }),
      z.looseObject({ type: z.literal('update-not-available') }),
      z.looseObject({ type: z.literal('downloading'), percent: z.number() }),
      z.looseObject({ type: z.literal('downloaded'), version: text }),
      z.looseObject({ type: z.literal('error'), message: text.optional() }),
    ])
    .nullish(),
})
export type HostUpdateState = z.infer<typeof HostUpdateStateSchema>
