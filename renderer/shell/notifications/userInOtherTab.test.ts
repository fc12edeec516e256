import { expect, it, vi } from 'vitest'
import { answerForUser, isUserInOtherTab } from './userInOtherTab.ts'

it.each([
  ['detects that the user is in another tab', [false, true], true],
  ['detects that the user is in no tab', [false, false], false],
  ['does not mistake its own focus for that of another tab', [true, true], false],
])('a tab %s', async (_case, [here, there], expected) => {
  const stop = answerForUser()
  // This test plays both tabs: the first call of `hasFocus` comes from the tab that wants to notify, the next
  // from the other tab.
  vi.stubGlobal('document', { hasFocus: vi.fn().mockReturnValueOnce(here).mockReturnValue(there) })
  expect(await isUserInOtherTab()).toBe(expected)
  stop()
})
