import { expect, it } from 'vitest'
import type { ThreadStatus } from './thread.ts'
import { isActiveThreadStatus, isThreadAtRest, isThreadForkEligible } from './threadStatus.ts'

it.each<[ThreadStatus, active: boolean, atRest: boolean]>([
  ['launching', true, false],
  ['working', true, false],
  ['needs_approval', false, false],
  ['needs_reply', false, false],
  ['idle', false, true],
  ['error', false, true],
])('%s', (status, active, atRest) => {
  expect(isActiveThreadStatus(status)).toBe(active)
  expect(isThreadAtRest({ status })).toBe(atRest)
  expect(isThreadForkEligible({ status, presentationMode: 'gui' })).toBe(atRest)
  expect(isThreadForkEligible({ status, presentationMode: 'terminal' })).toBe(false)
})
