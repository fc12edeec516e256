/*
 * Runs the status predicates over six thread statuses, then checks how `attention` affects a
 * launching thread. The expected booleans sit in the table rows, so a new status needs its own
 * row.
 */
import { expect, it } from 'vitest'
import { isThreadAtWork, type ThreadStatus } from './thread.ts'
import { isActiveThreadStatus, isThreadAtRest, isThreadForkEligible } from './threadStatus.ts'

// Active and at rest aren't opposites: `needs_approval` and `needs_reply` are false for both,
// because the turn is still open while the agent waits.
it.each<[ThreadStatus, string, active: boolean, atRest: boolean]>([
  ['launching', "is active and can't be forked", true, false],
  ['working', "is active and can't be forked", true, false],
  ['needs_approval', "is inactive, but can't be forked", false, false],
  ['needs_reply', "is inactive, but can't be forked", false, false],
  ['idle', 'is inactive and can be forked', false, true],
  ['error', 'is inactive and can be forked', false, true],
])('a thread with the status %s %s', (status, _result, active, atRest) => {
  expect(isActiveThreadStatus(status)).toBe(active)
  expect(isThreadAtRest({ status })).toBe(atRest)
  // A GUI thread can be forked exactly when it is at rest, so both share one expected value.
  expect(isThreadForkEligible({ status, presentationMode: 'gui' })).toBe(atRest)
  expect(isThreadForkEligible({ status, presentationMode: 'terminal' })).toBe(false)
})

it.each([
  ['a thread whose message waits for a missing worktree counts as working', 'working', true],
  ['a thread whose agent only restarts does not count as working', 'none', false],
] as const)('%s', (_name, attention, isAtWork) => {
  const sessionRef = { providerSessionId: 'session', discoveredAt: '' }
  // Both rows share these fields, so `attention` alone decides the result.
  const thread = { status: 'launching', attention, sessionRef, canResumeWithConfig: true } as const
  expect(isThreadAtWork(thread)).toBe(isAtWork)
})
