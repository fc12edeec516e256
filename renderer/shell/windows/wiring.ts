/*
 * Connects the loaded main window to the desktop shell, to commands from other windows and to the
 * effects that run across the whole page. Whatever undoes a listener is gathered in one array, and
 * the returned function goes through it. Prompts submitted in the quick composer arrive through
 * one of these listeners, which is why readiness is reported only after the array has been built.
 */
import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import { waitForSharedSettingsHydration } from '../../contracts/settings/sharedSettingsStore.ts'
import type { QuickComposerLaunch } from '../../contracts/shell/windows.ts'
import { showFailure } from '../../frame/toast/showFailure.ts'
import { readBridge } from '../../runtime/bridge.ts'
import { hasClientCapability, isBrowserHost } from '../../runtime/clientRuntime.ts'
import { subscribeIncomingThreadCommands } from '../../runtime/incomingThreadCommands.ts'
import { applyIncomingThreadCommand } from '../../sidebar/applyIncomingThreadCommand.ts'
import { startRemoteGitSummaryPublisher } from '../../state/git/remoteGitSummaries.ts'
import { keepSideChatFiles } from '../../thread-pane/side-chat/keepSideChatFiles.ts'
import { ports } from '../../threads/ports.ts'
import { startProductAnalytics, trackAppStarted } from '../analytics/startProductAnalytics.ts'
import { keepWritingInOtherLayout } from '../effects/keepWritingInOtherLayout.ts'
import { closeFailuresOnThreadChange } from '../effects/closeFailuresOnThreadChange.ts'
import { letFieldsKeepFocus } from '../effects/letFieldsKeepFocus.ts'
import { returnLostFocus } from '../effects/returnLostFocus.ts'
import { watchFeatureUsage } from '../effects/watchFeatureUsage.ts'
import { writeOnAfterPress } from '../effects/writeOnAfterPress.ts'
import { openNotificationTarget } from '../notifications/openNotificationTarget.ts'
import { showRemoteUserNotification } from '../notifications/showRemoteUserNotification.ts'
import { answerForUser } from '../notifications/userInOtherTab.ts'
import { applyWindowPanelState, watchSideChatSources } from './sideChats.ts'

/** Adds the main window's listeners, once its stores are loaded. Returns a function that removes them. */
export function wireMainWindow(): () => void {
  // Undefined if there is no bridge. The `?.` calls below then register nothing and leave
  // undefined entries in `stops`.
  const bridge = readBridge()
  // A plain assignment with no entry in `stops`, so it stays in place after the returned function
  // has run. Wiring the window again just assigns the same function.
  ports.showRemoteUserNotification = showRemoteUserNotification
  // The calls run at once, in this order, while the array is being built. An entry is undefined
  // where the bridge lacks the event or the condition at the end of the list doesn't hold.
  const stops = [
    bridge?.onThreadOpenRequested?.(({ threadId, target }) => openNotificationTarget(threadId, target)),
    keepSideChatFiles(),
    bridge?.onWindowPanelState?.((message) => applyWindowPanelState(message, true)),
    bridge?.onQuickComposerSubmit?.((launch) => void launchSubmitted(launch).catch(showFailure)),
    subscribeIncomingThreadCommands(applyIncomingThreadCommand),
    watchSideChatSources(),
    watchFeatureUsage(),
    closeFailuresOnThreadChange(),
    letFieldsKeepFocus(),
    returnLostFocus(),
    writeOnAfterPress(),
    keepWritingInOtherLayout(),
    startProductAnalytics(),
    isBrowserHost() ? answerForUser() : undefined,
    hasClientCapability('localBackend') ? startRemoteGitSummaryPublisher() : undefined,
  ]
  // Wait for the settings, because they contain the user's consent to analytics.
  ignoreFailure(waitForSharedSettingsHydration().then(trackAppStarted))
  // Report last that this window is ready, because the shell then sends the prompts that were written in the
  // quick composer.
  ignoreFailure(Promise.resolve(bridge?.notifyQuickComposerMainReady?.()))
  // Stops in the order of registration. The inner `?.` skips the undefined entries.
  return () => stops.forEach((stop) => stop?.())
}

/**
 * Rejects if either the import or the launch fails, and the listener above shows both as a
 * failure.
 */
async function launchSubmitted(launch: QuickComposerLaunch): Promise<void> {
  // Imported on demand, so that the launch code is loaded no earlier than the first submitted
  // prompt needs it.
  const { launchFromQuickComposer } = await import('../../composer/quick/launchFromQuickComposer.ts')
  await launchFromQuickComposer(launch)
}
