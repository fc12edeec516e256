import * as z from 'zod'
import { lazy } from '../../contracts/kit.ts'

/** Why the extension can't let the side panel in. */
export const ChatSidebarIssueSchema = lazy(() =>
  z.object({ issue: z.enum(['upgradeRequired', 'inUseElsewhere']) }),
)
export type ChatSidebarIssue = z.infer<typeof ChatSidebarIssueSchema>
