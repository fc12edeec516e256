import { expect, it } from 'vitest'
import { type NotificationSettings, shouldNotify } from './shouldNotify.ts'

const all: NotificationSettings = {
  notificationsEnabled: true,
  notificationFilter: 'all',
  notificationStatuses: { done: true, needsAttention: true, error: true },
  notifyL2Cli: true,
}
const noQuestions = { notificationStatuses: { ...all.notificationStatuses, needsAttention: false } }

it.each([
  ['of another thread', {}, true, false, true],
  ['of the visible thread', {}, true, true, false],
  ['of the visible thread while the user is elsewhere', {}, false, true, true],
  [
    'while the window has the focus, if only unfocused windows may notify',
    { notificationFilter: 'unfocused' as const },
    true,
    false,
    false,
  ],
  ['while all notifications are off', { notificationsEnabled: false }, false, false, false],
  ['while notifications about questions are off', noQuestions, false, false, false],
  ['while notifications about terminals are off', { notifyL2Cli: false }, false, false, false],
])(
  'notifies the user about a question %s: $4',
  (_name, settings, isWindowFocused, isThreadShown, notifies) => {
    const notice = { outcome: 'needs_reply', isTerminal: true } as const
    expect(shouldNotify(notice, { ...all, ...settings }, { isWindowFocused, isThreadShown })).toBe(notifies)
  },
)
