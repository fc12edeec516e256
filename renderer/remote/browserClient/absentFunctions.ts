import type { HostBridge } from '../../runtime/bridge.ts'

/* Functions that aren't available in a browser, and reject with an explanation. */

const refuse = (message: string) => () => Promise.reject(new Error(message))

const ROUTING_MEMORY = 'Learned routing memory can only be changed on desktop.'
const QUICK_COMPOSER = 'Quick Composer is not available in a remote session.'

export const refusedFunctions = {
  removeCrossagentRoutingOverride: refuse('Manual routing preferences can only be changed on desktop.'),
  removeCrossagentMemoryEntry: refuse(ROUTING_MEMORY),
  updateCrossagentMemoryEntryTags: refuse(ROUTING_MEMORY),
  sshConnect: refuse('SSH connections require the Quorvane desktop app.'),
  submitQuickComposer: refuse(QUICK_COMPOSER),
  dismissQuickComposer: refuse(QUICK_COMPOSER),
  pickQuickComposerFiles: refuse(QUICK_COMPOSER),
} satisfies HostBridge

/**
 * Does nothing, because a browser page has no desktop shell. The events of its host arrive over a socket
 * instead.
 */
const subscribeToNothing = () => () => undefined

export const silentSubscriptions = {
  onSupervisorEvent: subscribeToNothing,
  onGitStateChanged: subscribeToNothing,
  onUserNotification: subscribeToNothing,
  onPrWatchMerged: subscribeToNothing,
  onPrWatchStatus: subscribeToNothing,
  onUpdateStatus: subscribeToNothing,
  onBrowserEvent: subscribeToNothing,
  onRemoteThreadCommand: subscribeToNothing,
  onRemoteAccessPairingChanged: subscribeToNothing,
  onSharedSettingsChanged: subscribeToNothing,
  onThreadOpenRequested: subscribeToNothing,
  onQuickComposerSubmit: subscribeToNothing,
  onQuickComposerDismissRequested: subscribeToNothing,
  onQuickComposerShown: subscribeToNothing,
} satisfies HostBridge
