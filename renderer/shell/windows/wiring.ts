import { launchFromQuickComposer } from '../../composer/quick/launchFromQuickComposer.ts'
import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import { waitForSharedSettingsHydration } from '../../contracts/settings/sharedSettingsStore.ts'
import { readBridge } from '../../runtime/bridge.ts'
import { hasClientCapability } from '../../runtime/clientRuntime.ts'
import { subscribeIncomingThreadCommands } from '../../runtime/incomingThreadCommands.ts'
import { applyIncomingThreadCommand } from '../../sidebar/applyIncomingThreadCommand.ts'
import { startRemoteGitSummaryPublisher } from '../../state/git/remoteGitSummaries.ts'
import { ports } from '../../threads/ports.ts'
import { startProductAnalytics, trackAppStarted } from '../analytics/startProductAnalytics.ts'
import { watchFeatureUsage } from '../effects/watchFeatureUsage.ts'
import { openNotificationTarget } from '../notifications/openNotificationTarget.ts'
import { showRemoteUserNotification } from '../notifications/showRemoteUserNotification.ts'
import { applyWindowPanelState, watchSideChatSources } from './sideChats.ts'

/** What the main window listens to once its stores are loaded. Returns the end of that. */
export function wireMainWindow(): () => void {
  const bridge = readBridge()
  ports.showRemoteUserNotification = showRemoteUserNotification
  const stops = [
    bridge?.onThreadOpenRequested?.(({ threadId, target }) => openNotificationTarget(threadId, target)),
    bridge?.onWindowPanelState?.((message) => applyWindowPanelState(message, true)),
    bridge?.onQuickComposerSubmit?.((launch) => void launchFromQuickComposer(launch)),
    subscribeIncomingThreadCommands(applyIncomingThreadCommand),
    watchSideChatSources(),
    watchFeatureUsage(),
    startProductAnalytics(),
    hasClientCapability('localBackend') ? startRemoteGitSummaryPublisher() : undefined,
  ]
  // Nobody knows of consent before.
  ignoreFailure(waitForSharedSettingsHydration().then(trackAppStarted))
  // Last: from now on the shell hands over what was written in the quick composer.
  ignoreFailure(Promise.resolve(bridge?.notifyQuickComposerMainReady?.()))
  return () => stops.forEach((stop) => stop?.())
}
