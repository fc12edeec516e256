import * as z from 'zod'
import { lazy } from '../../contracts/kit.ts'

/** The reason why the browser extension refuses to connect the page in its side panel to a host. */
export const ChatSidebarIssueSchema = lazy(() =>
  z.object({ issue: z.enum(['upgradeRequired', 'inUseElsewhere']) }),
)
export type ChatSidebarIssue = z.infer<typeof ChatSidebarIssueSchema>
