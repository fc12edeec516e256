/*
 * Tests pushing, merging and pulling a worktree against a mocked host. Each test sets the host's
 * answers with `host`, runs an action, and then checks the requests sent, the error toasts, and
 * the question or dialog left in a store. The stores are shared by the module, so they are
 * refilled before each test with one project and one thread in the worktree `/w`.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { useAskedQuestion } from '../../frame/controls/askToConfirm.ts'
import { toast } from '../../frame/toast/toast.ts'
import { testStatus } from '../../git/testStatus.ts'
import { useGitReviewActionStore } from '../../git/useGitReviewActionStore.ts'
import { useStashDialogStore } from '../../git/useStashDialogStore.ts'
import { callHost } from '../../runtime/bridge.ts'
import { useAppStore } from '../../state/app/store.ts'
import { testProject, testThread } from '../../state/app/testStore.ts'
import { useGitStatusStore } from '../../state/git/useGitStatusStore.ts'
import { deleteWorktreeGroup } from '../../threads/actions/worktrees/deleteWorktreeGroup.ts'
import { mergeAndRemoveWorktree, pullWorktreeFromSource } from './sourceBranchActions.ts'
import { syncProjectOrWorktree } from './syncProjectOrWorktree.ts'

vi.mock('../../runtime/bridge.ts', { spy: true })
// Mocked without a factory, so its functions do nothing and no worktree is removed. The tests only
// look at the calls.
vi.mock('../../threads/actions/worktrees/deleteWorktreeGroup.ts')

const danger = vi.spyOn(toast, 'danger')
const status = { ...testStatus(), branch: 'fix', staged: [], unstaged: [] }
/**
 * The first argument of `callHost` is the request's name, and the second its input.
 */
const callsOf = (name: string) => vi.mocked(callHost).mock.calls.filter(([called]) => called === name)

/**
 * Sets the host's answers by request name. Given answers override the defaults, an `Error` is
 * thrown as a rejection, and a request without an answer resolves to `undefined`.
 */
function host(answers: Record<string, unknown> = {}): void {
  const all: typeof answers = {
    getGitStatus: status,
    gitGetWorktreeSourceBranch: { sourceBranch: 'main' },
    ...answers,
  }
  vi.mocked(callHost).mockImplementation(async (...[name]) => {
    if (all[name] instanceof Error) throw all[name]
    return all[name] as never
  })
}

// Calls recorded by one test would distort the counts in the next. The panels are reset as well,
// because the first test leaves `/w` in the phase `committing`.
beforeEach(() => {
  vi.clearAllMocks()
  useAppStore.setState({ projects: [testProject('p1')], threads: [testThread('t1', { worktreePath: '/w' })] })
  useGitStatusStore.getState().setWorktreeStatus('/w', status)
  useGitReviewActionStore.setState({ panels: {} })
})

it('pushes once for two clicks, again after a failure, and not while a commit is running', async () => {
  const push = () => syncProjectOrWorktree('p1', '/w', 'push')
  host({ gitPush: new Error('Rejected') })
  // The second call starts while the first is still running and must not reach the host. Together
  // they make one request, and the push after the failure makes the second.
  await Promise.all([push(), push()])
  await push()
  // With a commit marked as running, the last push is dropped without a request or an error toast,
  // so both counts stay at 2.
  useGitReviewActionStore.getState().beginActionPhase('/w', 'committing')
  await push()
  expect(callsOf('gitPush')).toHaveLength(2)
  expect(callsOf('gitPush')[0]?.[1]).toMatchObject({ remote: 'origin', branch: 'fix', setUpstream: true })
  expect(danger).toHaveBeenCalledTimes(2)
})

it.each([
  ['succeeds', { gitMergeToSource: { merged: true } }, true],
  ['fails', { gitMergeToSource: { merged: false, error: 'Conflicts' } }, false],
])('removes a worktree only after a successful merge: the merge %s', async (_name, answers, isRemoved) => {
  host(answers)
  await mergeAndRemoveWorktree('p1', '/w')
  // The host refuses the merge with `keepsWorktree: false` if work would be lost with the worktree.
  expect(callsOf('gitMergeToSource')[0]?.[1]).toMatchObject({ keepsWorktree: false })
  // Answers the question if one is open. The optional call lets the failing case, which may have
  // none, run through the same lines.
  useAskedQuestion.getState().asked?.answer(true)
  await vi.waitFor(() => expect(deleteWorktreeGroup).toHaveBeenCalledTimes(isRemoved ? 1 : 0))
  expect(danger).toHaveBeenCalledTimes(isRemoved ? 0 : 1)
})

it('asks before it deletes archived threads with a merged worktree', async () => {
  host({ gitMergeToSource: { merged: true } })
  // This thread shares the worktree with `t1` from the setup, so removing the worktree affects
  // both.
  const archived = testThread('t2', { worktreePath: '/w', archived: true })
  useAppStore.setState(({ threads }) => ({ threads: [...threads, archived] }))
  await mergeAndRemoveWorktree('p1', '/w')
  // Has to be checked before the answer is given, as it shows that the deletion waits for it.
  expect(deleteWorktreeGroup).not.toHaveBeenCalled()
  useAskedQuestion.getState().asked?.answer(true)
  // The deletion must cover both threads, the archived one included.
  const all = [expect.objectContaining({ id: 't1' }), archived]
  await vi.waitFor(() =>
    expect(deleteWorktreeGroup).toHaveBeenCalledWith('p1', '/w', all, expect.anything(), expect.anything()),
  )
})

it('asks before it stashes local changes', async () => {
  // The merge didn't happen, but `needsStash` asks for a decision and isn't an error. The action
  // should therefore fill the dialog's store and show no error toast.
  host({ gitPullFromSource: { merged: false, needsStash: true } })
  await pullWorktreeFromSource('p1', '/w')
  expect(useStashDialogStore.getState().dialog).toMatchObject({ worktreePath: '/w', sourceBranch: 'main' })
  expect(danger).not.toHaveBeenCalled()
})
