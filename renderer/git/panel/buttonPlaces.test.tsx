/*
 * Renders the git review panel's body in a real browser and checks that its buttons stay at the
 * same position while the state around them changes. Each case gives a review, one pattern for
 * each button and a list of moments. The first moment is rendered and the positions are recorded.
 * Then each moment is rendered into the same mounted tree and compared with that record. A moment
 * reaches the panel partly through the stores, which `show` fills before it builds the element,
 * and partly through the `status` prop.
 */
import { expect, it, vi } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import '../../theme/theme.css'
import type { GitStatusEntry } from '../../contracts/records/git/gitStatus.ts'
import type { PrSummary } from '../../contracts/records/git/pullRequest.ts'
import type { WorktreeSourceInfo } from '../../state/git/gitCache.ts'
import { testProject } from '../../state/app/testStore.ts'
import { useGitStatusStore } from '../../state/git/useGitStatusStore.ts'
import { patchPanel } from '../actions/runPanelAction.ts'
import type { Review } from '../reviewTarget.ts'
import { testChange, testStatus } from '../testStatus.ts'
import { DEFAULT_GIT_REVIEW_PANEL_STATE, type GitReviewPanelState } from '../useGitReviewActionStore.ts'
import { GitReviewPanelBody } from './GitReviewPanelBody.tsx'

vi.mock('../../runtime/bridge.ts', async (load) => ({
  ...(await load<object>()),
  // Never settles, so no answer from the host can change the state that a moment has set. The
  // module's other exports stay real.
  callHost: () => new Promise(() => {}),
}))

const project = testProject('shop')
const ownFolder: Review = {
  project,
  projectLocation: project.location,
  storeKey: 'shop',
  isWorktree: false,
  onRefresh: () => {},
}
const worktree: Review = {
  ...ownFolder,
  storeKey: '/rye',
  isWorktree: true,
  worktreePath: '/rye',
  worktreeBranch: 'rye',
}

type Moment = {
  status: Partial<GitStatusEntry>
  source?: WorktreeSourceInfo
  panel?: Partial<GitReviewPanelState>
  pullRequest?: PrSummary
}
const changed = { unstaged: [testChange('rye.ts')] }
const isNew = { tracking: '' }
const ahead = { sourceBranch: 'main', commitsAhead: 1, sourceAhead: 1 }
/**
 * With `commitsAhead` at 0 there is nothing to merge, but the worktree still takes merges, so the
 * merge button must keep its place.
 */
const merged = { ...ahead, commitsAhead: 0 }
const pullRequest = { number: 7, title: 'Sell rye', state: 'open', baseBranch: 'main', url: '' } as PrSummary

/**
 * One button changes its label with the state, so the pattern lists the alternatives. The `^`
 * applies only to the group, so "Writing" matches anywhere in the text.
 */
const COMMIT = /^(Commit|Push|Sync)|Writing/
const PULL_REQUEST = /^Create pull request|Creating/
const MERGE = /^Merge into/

it.each<[string, Review, RegExp[], Moment[]]>([
  [
    'of a worktree',
    worktree,
    [COMMIT, PULL_REQUEST, MERGE],
    [
      { status: { ...isNew, ...changed } },
      { status: { ...isNew, ...changed }, source: merged, panel: { commitMessage: 'Sell\n\nrye\nbread' } },
      {
        status: { ...isNew, ...changed },
        source: merged,
        panel: { offersToStop: true, isCommitting: true, actionPhase: 'generating-message' },
      },
      { status: { ...isNew, ahead: 1 }, source: ahead },
      { status: {}, source: ahead },
      { status: {}, source: ahead, panel: { isCreatingPr: true, actionPhase: 'creating-pr' } },
      { status: {}, source: ahead, pullRequest },
      { status: { ahead: 1, ...changed }, source: ahead, pullRequest },
      {
        status: { mergeInProgress: true, conflictFiles: [testChange('rye.ts')] },
        source: ahead,
        pullRequest,
      },
      {
        status: { headSha: 'a' },
        source: merged,
        pullRequest: { ...pullRequest, state: 'merged', headSha: 'a' },
      },
    ],
  ],
  [
    'of a project without a remote',
    ownFolder,
    [COMMIT],
    [{ status: { hasRemote: false, ...changed } }, { status: { hasRemote: false } }],
  ],
])('the buttons %s keep their places, whatever there is to do', async (_of, review, names, moments) => {
  const show = ({ status, source, pullRequest: held, panel }: Moment) => {
    // Start from the complete defaults, so that a field from an earlier moment, such as
    // `isCommitting`, doesn't carry over into the next.
    patchPanel(review, { ...DEFAULT_GIT_REVIEW_PANEL_STATE, ...panel })
    useGitStatusStore.setState({
      ghAvailable: { shop: true },
      worktreeSourceInfo: source ? { '/rye': source } : {},
      prData: held ? { '/rye': held } : {},
    })
    return (
      <div className="flex h-[600px] w-80 flex-col">
        <GitReviewPanelBody
          review={review}
          status={testStatus(status)}
          readError={undefined}
          isRefreshing={false}
          refreshKey={0}
          list={{ mode: 'panel', wrapLines: false }}
        />
      </div>
    )
  }
  const places = () =>
    names.map((name) => {
      // `element()` throws when nothing matches, so a button that disappears fails the test too,
      // not only one that moves.
      const { left, top } = page
        .getByRole('button')
        .filter({ hasText: name })
        .last()
        .element()
        .getBoundingClientRect()
      // Leave out the width, because it may change with the label.
      return [left, top]
    })
  const { rerender } = await render(show(moments[0]!))
  await expect.element(page.getByRole('button', { name: names[0]! })).toBeVisible()
  const first = places()
  for (const moment of moments) {
    await rerender(show(moment))
    // The message prints the moment, as all moments of a case share one test.
    expect(places(), JSON.stringify(moment)).toEqual(first)
  }
})
