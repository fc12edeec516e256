/*
 * Checks which label the watch button shows for different states of a saved watch. Each case
 * merges its state into a base watch, which the mocked bridge returns as the host's answer, while
 * the app store supplies the project and one thread that waits for approval.
 */
import { expect, it, vi } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { testProject, testThread } from '../../../state/app/testStore.ts'
import { useAppStore } from '../../../state/app/store.ts'
import { PrWatchControl } from './PrWatchControl.tsx'

const reviewScope = {
  account: { forge: 'github', host: 'github.com', login: 'robin' },
  repository: 'team/shop',
}
const watch = { projectId: 'shop', prNumber: 7, watchEnabled: true, autoMerge: false, reviewScope }
/**
 * Vitest moves vi.mock above the other code, so the object its factory uses must be hoisted too.
 * The cases replace its watch property and keep the object itself.
 */
const answer = vi.hoisted(() => ({ watch: {} }))
vi.mock('../../../runtime/bridge.ts', async (load) => ({
  ...(await load<object>()),
  callHost: async (name: string) => (name === 'getPrWatch' ? answer.watch : {}),
}))

it.each([
  [
    'that has stopped with an error',
    { lastError: 'Look at it yourself.' },
    'Automation needs your attention',
  ],
  [
    'that will send another agent later',
    { lastError: 'The limit is reached.\nAnother agent is sent later.' },
    'An agent fixes this pull request',
  ],
  [
    'whose next agent is working',
    { lastError: 'The last one failed.', activeThreadId: 't' },
    'An agent fixes this pull request',
  ],
  ['whose agent waits for the user', { activeThreadId: 'asking' }, 'Automation needs your attention'],
])("shows $2 for a pull request's automation %s", async (_what, state, label) => {
  // Only the thread 'asking' is in the store. The id 't' of another case has no thread here.
  useAppStore.setState({
    projects: [testProject('shop')],
    threads: [testThread('asking', { status: 'needs_approval' })],
  })
  // Must be set before rendering, so that the control's request already finds this case's watch.
  answer.watch = { ...watch, ...state }
  await render(<PrWatchControl projectId="shop" prNumber={7} headBranch="round" />)
  await expect.element(page.getByRole('button', { name: label })).toBeVisible()
})
