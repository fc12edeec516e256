import * as z from 'zod'
import { count, lazy, nonEmpty } from '../kit.ts'

/**
 * The last host event that the user's window had received when the user acted. Requests that end, delete or
 * revert something send it as `asSeen`: they may reach the host much later, and the host then refuses if
 * somebody has continued there since.
 */
export const AsSeenSchema = lazy(() => z.object({ epoch: nonEmpty, seq: count }))
export type AsSeen = z.infer<typeof AsSeenSchema>
