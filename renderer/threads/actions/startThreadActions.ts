import { appNotices } from '../../state/app/notices.ts'
import { runtimeEventPipelineHooks } from '../events/getRuntimeEventPipeline.ts'
import { tellOfArchivedThreads } from './catalog/tellOfArchivedThreads.ts'
import { watchQueuedMessages } from './input/watchQueuedMessages.ts'
import { handleShellExited, routeShellEvent } from './terminals/shellEvents.ts'
import { useTerminalOutputStore } from '../../terminal/shell/useTerminalOutputStore.ts'
import { onRemoteTerminalExited } from '../../terminal/feed/terminalFeeds.ts'

/** Joins thread actions to the start of the window and to its host's events. Call it before the first render. */
export function startThreadActions(): void {
  const { appendOutput, clearOutput } = useTerminalOutputStore.getState()
  watchQueuedMessages()
  onRemoteTerminalExited(handleShellExited)
  appNotices.threadForgotten.listen(clearOutput)
  appNotices.shownThreadArchived.listen((threadId) => tellOfArchivedThreads([threadId]))
  Object.assign(runtimeEventPipelineHooks, {
    routeShellEvent,
    onThreadOutput: appendOutput,
    onThreadOutputCleared: clearOutput,
  } satisfies typeof runtimeEventPipelineHooks)
}
