/*
 * Runs a launch with the submission call mocked and counts the `focusWindow` calls that reach a
 * fake host, once with a silent launch and once with a launch that asks a question midway.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { askToConfirm, useAskedQuestion } from '../../frame/controls/askToConfirm.ts'
import { useAppStore } from '../../state/app/store.ts'
import { testProject } from '../../state/app/testStore.ts'
import { launchClientSubmission } from '../../threads/actions/launch/launchClientSubmission.ts'
import { startFakeHost, stopFakeHosts } from '../../threads/actions/testActions.ts'
import { launchFromQuickComposer } from './launchFromQuickComposer.ts'

vi.mock('../../threads/actions/launch/launchClientSubmission.ts')
afterEach(stopFakeHosts)

async function ask(): Promise<void> {
  const answered = askToConfirm({ title: 'Trust the files in this folder?', body: '', confirmLabel: 'Trust' })
  useAskedQuestion.getState().asked?.answer(true)
  await answered
}

it.each([
  ['keeps the main window in the background', () => undefined, 0],
  ['brings the main window forward if the user must answer a question', ask, 1],
])('starting a thread from the quick composer %s', async (_what, start, focused) => {
  const { called } = startFakeHost({ focusWindow: () => undefined })
  useAppStore.setState({ projects: [testProject('p1')] })
  vi.mocked(launchClientSubmission).mockImplementation(async () => {
    await start()
    return 'accepted'
  })
  await launchFromQuickComposer({ projectId: 'p1', input: {} })
  // The launch has ended by now, so this question must not bring the window forward. The counts
  // stay at 0 and 1; if the launch left its subscription to questions active, they would be 1 and
  // 2.
  await ask()
  expect(called('focusWindow')).toHaveLength(focused)
  expect(vi.mocked(launchClientSubmission).mock.lastCall?.[1]).toMatchObject({ focus: false })
})
