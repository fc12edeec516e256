/*
 * Checks the precedence of thread states in the icon's tone, and the letters used for agents
 * without an icon.
 */
import { expect, it } from 'vitest'
import { badgeLetter, genericAgentBadgeText } from './badgeLetter.ts'
import { threadIconTone } from './threadIconTone.ts'

// Most rows combine two signals to show which one wins, for instance `done` over an error.
it.each([
  [{ status: 'error', done: true }, {}, 'done'],
  [{ status: 'error', attention: 'needs_approval' }, {}, 'error'],
  [{ status: 'inactive', attention: 'needs_approval' }, { hasBackgroundActivity: true }, 'inactive'],
  [{ status: 'working', attention: 'needs_reply' }, {}, 'attention'],
  [{ status: 'idle' }, { hasBackgroundActivity: true }, 'working'],
  [{ status: 'working' }, { isWaiting: true }, 'active'],
  [{ status: 'finished' }, {}, 'finished'],
] as const)('the icon of a thread with %o and the activity %o shows "%s"', (thread, activity, tone) => {
  expect(threadIconTone(thread, activity)).toBe(tone)
})

// The label "ACP-generic:other" only repeats the kind, so the letter comes from the id `goose`. A
// real name like "Duck (ACP)" is preferred.
it.each([
  ['acp-generic:  zeta', 'Z'],
  ['通义', '通'],
  ['', '?'],
  [genericAgentBadgeText('acp-generic:goose', 'ACP-generic:other'), 'G'],
  [genericAgentBadgeText('acp-generic:goose', 'Duck (ACP)'), 'D'],
])('abbreviates "%s" to %s', (text, letter) => {
  expect(badgeLetter(text)).toBe(letter)
})
