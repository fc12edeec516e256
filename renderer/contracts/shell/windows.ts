import * as z from 'zod'
import { lazy, nonEmpty, text } from '../kit.ts'

export type WindowKind = 'main' | 'quickComposer' | 'sideChat' | 'thread' | 'browser'

export const ThreadWindowInfoSchema = lazy(() =>
  z.object({ threadId: nonEmpty, remoteServerId: nonEmpty.optional(), title: text }),
)
export type ThreadWindowInfo = z.infer<typeof ThreadWindowInfoSchema>

/** What to open: the thread itself, a file in its folder, or the changes there. */
export type ThreadTarget =
  | { kind: 'thread' }
  | { kind: 'file'; path: string; lineNumber?: number }
  | { kind: 'review' }

/** Asks the main window to show a thread, for example when the user clicks a notification about it. */
export type ThreadOpenRequest = { threadId: string; target?: ThreadTarget }

/** The shell passes `input` from the quick composer to the main window without reading it. */
export const QuickComposerLaunchSchema = lazy(() => z.object({ projectId: nonEmpty, input: z.unknown() }))
export type QuickComposerLaunch = z.infer<typeof QuickComposerLaunchSchema>

/** Name of a blank window, which the main page opens to show a device's screen separately. */
export const DEVICE_WINDOW_NAME = 'quorvane-device-preview-v1'
export const DEVICE_WINDOW_ADDRESS = `about:blank#${DEVICE_WINDOW_NAME}`
