import { expect, it } from 'vitest'
import { type NotificationSettings, shouldNotify } from './shouldNotify.ts'

const all: NotificationSettings = {
  notificationsEnabled: true,
  notificationFilter: 'all',
  notificationStatuses: { done: true, needsAttention: true, error: true },
  notifyL2Cli: true,
}
const noQuestions = { notificationStatuses: { ...all.notificationStatuses, needsAttention: false } }

it.each<['notifies' | "doesn't notify", string, Partial<NotificationSettings>, boolean, boolean]>([
  ['notifies', 'of another thread', {}, true, false],
  ["doesn't notify", 'of the visible thread', {}, true, true],
  ['notifies', 'of the visible thread while the user is elsewhere', {}, false, true],
  [
    "doesn't notify",
    'while the window has the focus, if only unfocused windows may notify',
    { notificationFilter: 'unfocused' },
    true,
    false,
  ],
  ["doesn't notify", 'while all notifications are off', { notificationsEnabled: false }, false, false],
  ["doesn't notify", 'while notifications about questions are off', noQuestions, false, false],
  ["doesn't notify", 'while notifications about terminals are off', { notifyL2Cli: false }, false, false],
])('%s the user about a question %s', (result, _name, settings, isWindowFocused, isThreadShown) => {
  const notice = { outcome: 'needs_reply', isTerminal: true } as const
  expect(shouldNotify(notice, { ...all, ...settings }, { isWindowFocused, isThreadShown })).toBe(
    result === 'notifies',
  )
})
