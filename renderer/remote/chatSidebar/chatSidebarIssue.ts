import * as z from 'zod'
import { lazy } from '../../contracts/kit.ts'

/** The reason why the extension rejects the side panel. */
export const ChatSidebarIssueSchema = lazy(() =>
  z.object({ issue: z.enum(['upgradeRequired', 'inUseElsewhere']) }),
)
export type ChatSidebarIssue = z.infer<typeof ChatSidebarIssueSchema>
