import * as z from 'zod'
import { lazy, nonEmpty, text } from '../kit.ts'

export type WindowKind = 'main' | 'quickComposer' | 'sideChat' | 'thread'

export const ThreadWindowInfoSchema = lazy(() =>
  z.object({ threadId: nonEmpty, remoteServerId: nonEmpty.optional(), title: text }),
)
export type ThreadWindowInfo = z.infer<typeof ThreadWindowInfoSchema>

/** The user clicked a notification about this thread. */
export type ThreadOpenRequest = { threadId: string }

/** The shell only carries `input` from the quick composer to the main window. */
export const QuickComposerLaunchSchema = lazy(() => z.object({ projectId: nonEmpty, input: z.unknown() }))
export type QuickComposerLaunch = z.infer<typeof QuickComposerLaunchSchema>
