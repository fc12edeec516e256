/*
 * Wires terminal output, shell exits and archive notices to their handlers, once at startup.
 * Events from the host arrive through hooks of the runtime pipeline, and those of the app through
 * its notices.
 */
import { appNotices } from '../../state/app/notices.ts'
import { runtimeEventPipelineHooks } from '../events/getRuntimeEventPipeline.ts'
import { notifyArchivedThreads } from './catalog/notifyArchivedThreads.ts'
import { watchQueuedMessages } from './input/watchQueuedMessages.ts'
import { handleShellExited, routeShellEvent } from './terminals/shellEvents.ts'
import { useTerminalOutputStore } from '../../terminal/shell/useTerminalOutputStore.ts'
import { onRemoteTerminalExited } from '../../terminal/feed/terminalFeeds.ts'

/** Connects thread actions to host events and to notices of the app. Call it before the first render. */
export function startThreadActions(): void {
  const { appendOutput, clearOutput } = useTerminalOutputStore.getState()
  watchQueuedMessages()
  onRemoteTerminalExited(handleShellExited)
  appNotices.threadForgotten.listen(clearOutput)
  appNotices.shownThreadArchived.listen((threadId) => notifyArchivedThreads([threadId]))
  // Fills the existing object instead of replacing it, because the pipeline's module exports that
  // same object. `satisfies` makes a missing required hook a type error.
  Object.assign(runtimeEventPipelineHooks, {
    routeShellEvent,
    onThreadOutput: appendOutput,
    onThreadOutputCleared: clearOutput,
  } satisfies typeof runtimeEventPipelineHooks)
}
