import * as z from 'zod'
import { count, lazy, nonEmpty } from '../kit.ts'

/**
 * The last event of the host that the user's window had taken in when they pressed. Requests that end, delete or take back
 * something carry it as `asSeen`: they may reach the host much later, which refuses when others have gone on there since.
 */
export const AsSeenSchema = lazy(() => z.object({ epoch: nonEmpty, seq: count }))
export type AsSeen = z.infer<typeof AsSeenSchema>
