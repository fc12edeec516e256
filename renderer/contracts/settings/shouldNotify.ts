import type { ThreadNotice } from '../records/hosts/hostEvent.ts'
import type { SharedSettings } from './sharedSettings.ts'

export type NotificationSettings = Pick<
  SharedSettings,
  'notificationsEnabled' | 'notificationFilter' | 'notificationStatuses' | 'notifyL2Cli'
>

export type Attention = { isWindowFocused: boolean; isThreadShown: boolean }

export function shouldNotify(
  { outcome, isTerminal }: Pick<ThreadNotice, 'outcome' | 'isTerminal'>,
  settings: NotificationSettings,
  { isWindowFocused, isThreadShown }: Attention,
): boolean {
  if (!settings.notificationsEnabled || !wantsOutcome(settings, outcome)) return false
  if (isTerminal && !settings.notifyL2Cli) return false
  // The user needs no notification about a thread that is shown in the focused window.
  return !isWindowFocused || (settings.notificationFilter === 'all' && !isThreadShown)
}

export function wantsOutcome(
  { notificationStatuses }: Pick<SharedSettings, 'notificationStatuses'>,
  outcome: ThreadNotice['outcome'],
): boolean {
  if (outcome === 'finished') return notificationStatuses.done
  return notificationStatuses[outcome === 'error' ? 'error' : 'needsAttention']
}
