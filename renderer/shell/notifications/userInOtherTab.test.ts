import { expect, it, vi } from 'vitest'
import { answerForUser, isUserInOtherTab } from './userInOtherTab.ts'

it.each([
  ['knows of another tab that has the focus', [false, true], true],
  ['finds no other', [false, false], false],
  ['is not told of its own focus', [true, true], false],
])('%s', async (_case, [here, there], expected) => {
  const stop = answerForUser()
  // This test plays both tabs: the first call of `hasFocus` comes from the tab that wants to notify, the next
  // from the other tab.
  vi.stubGlobal('document', { hasFocus: vi.fn().mockReturnValueOnce(here).mockReturnValue(there) })
  expect(await isUserInOtherTab()).toBe(expected)
  stop()
})
