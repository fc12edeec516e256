/*
 * Runs the checkouts of a pull request and gives the state that a menu needs to offer them. Facts
 * from the scope, the summary and the git store go through `resolvePrCheckoutAvailability` on each
 * render. Both checkouts go through `run`, which allows one at a time per pull request, and then
 * `fetchHead`, which stops them if the branch has moved away from the commit on screen. After
 * that, one adds a worktree and shows it in the review, while the other switches the project's
 * folder. Opening an existing worktree or starting a thread in it needs neither step.
 */
import { useEffect } from 'react'
import { create } from 'zustand'
import { t } from '../../../../frame/text/t.ts'
import { showFailure } from '../../../../frame/toast/showFailure.ts'
import { toast } from '../../../../frame/toast/toast.ts'
import { useIsProjectUnreachable } from '../../../../projects/machines/useProjectMachines.ts'
import { agreeingToLoss } from '../../../../git/actions/agreeingToLoss.tsx'
import { withActionPhase } from '../../../../git/actions/runPanelAction.ts'
import { gitReviewPanelKey } from '../../../../git/useGitReviewActionStore.ts'
import { callHost } from '../../../../runtime/bridge.ts'
import { uncoverPanes } from '../../../../shell/layout/dismissSidePanel.ts'
import { refreshProjectGitStatus } from '../../../../state/git/status/refreshProjectGitStatus.ts'
import { useGitStatusStore } from '../../../../state/git/useGitStatusStore.ts'
import { usePanelStore } from '../../../../state/panels/usePanelStore.ts'
import { useProject } from '../../../../state/selectors/records.ts'
import { openNewThreadInWorktree } from '../../../../threads/actions/navigation/newThreadDrafts.ts'
import { addProjectWorktree } from '../../../../threads/actions/worktrees/addProjectWorktree.ts'
import { setUpNewWorktree } from '../../../../threads/actions/worktrees/worktreeSetup.ts'
import { usePrScope } from '../../scope/usePrOverlayScope.ts'
import { usePrDetails, usePrSummary } from '../../scope/usePrSummary.ts'
import {
  findOtherHead,
  hasUncommittedChanges,
  resolvePrCheckoutAvailability,
} from './checkoutAvailability.ts'

type Kind = 'worktree' | 'repository'

/**
 * The running checkouts, keyed by pull request, so that two quick clicks or two menus don't check out twice.
 */
const useRunningCheckouts = create<Record<string, Kind | undefined>>(() => ({}))

/**
 * Reads the store at the time of the call. The async steps below need this, because the values
 * from the render may be old after an await.
 */
const git = useGitStatusStore.getState

/** Checks out the pull request's branch on the project's machine. */
export function usePrCheckout() {
  const { projectId, prNumber, prKey, cacheKey, headSha, readOnly, worktreePath, location, source, onClose } =
    usePrScope()
  const project = useProject(projectId)
  const isUnreachable = useIsProjectUnreachable(project)
  // Turns an empty name into undefined, so that the checks below have one form of "not known".
  const headBranch = usePrDetails(cacheKey)?.headBranch || undefined
  const { isCrossRepository = false, headRemote, viewerDidAuthor } = usePrSummary(prKey) ?? {}
  // The remote of the head's own repository comes first, then the one of the pull request's
  // source. The fetch, the comparison and the start point all use this value and must agree on it.
  const remote = headRemote ?? source?.remote ?? 'origin'
  const worktrees = useGitStatusStore((state) => state.worktrees[projectId]) ?? []
  const status = useGitStatusStore((state) => state.statuses[projectId])
  const branches = useGitStatusStore((state) => state.branches[projectId])
  // Null instead of undefined means that no checkout is running for this pull request.
  const busy = useRunningCheckouts((running) => running[cacheKey]) ?? null
  const unreachable = !project || isUnreachable
  const facts = {
    headBranch,
    headSha,
    isCrossRepository,
    headRemote,
    viewerDidAuthor,
    source,
    readOnly,
    unreachable,
    worktrees,
    status,
    branches,
  }
  const availability = resolvePrCheckoutAvailability(facts)
  const { existingWorktree } = availability

  // Runs again when `unreachable` changes, so the status is also loaded once a machine becomes
  // reachable after the pull request was opened.
  useEffect(() => {
    if (project && !unreachable) void refreshProjectGitStatus(project, 'initial')
    // oxlint-disable-next-line react-hooks/exhaustive-deps -- runs once per pull request
  }, [cacheKey, unreachable])

  const showWorktree = (path: string) => {
    const { prReviewContext: context, setPrReviewContext } = usePanelStore.getState()
    // The user may have opened another pull request during the checkout. Don't show the worktree there.
    if (context?.projectId !== projectId || context.prNumber !== prNumber) return
    setPrReviewContext({ ...context, prKey, worktreePath: path })
  }

  // Holds the entry for this pull request while `work` runs and shows a failure as a message, so
  // callers needn't catch one. Does nothing if the project or the branch isn't known.
  async function run(kind: Kind, work: (branch: string) => Promise<void>): Promise<void> {
    // Asks the store, not `busy`, because two clicks before the next render would both see the old
    // `busy`. There is no await between this check and the next line, so the second click finds
    // the entry.
    if (!project || !headBranch || useRunningCheckouts.getState()[cacheKey]) return
    // Zustand merges this object into the state, so the running checkouts of other pull requests
    // stay.
    useRunningCheckouts.setState({ [cacheKey]: kind })
    try {
      await work(headBranch)
    } catch (error) {
      showFailure(error)
    } finally {
      // Also runs after a failure. Without it, the menu would stay disabled for this pull request.
      useRunningCheckouts.setState({ [cacheKey]: undefined })
    }
  }

  /**
   * Fetches the branch. If it doesn't match the commit that the user has read, shows an error and returns
   * undefined.
   */
  async function fetchHead(branch: string) {
    // Has to come before the list of branches, or the comparison would use the commits of an
    // earlier fetch.
    await callHost('gitFetch', { projectLocation: location, remote, prune: false })
    // If the list can't be loaded, the one in the store is used. Without that one too, the list is
    // empty, `findOtherHead` returns 'remote', and the checkout stops.
    const listed = await callHost('gitListBranches', {
      projectLocation: location,
      includeRemote: true,
    }).catch(() => git().branches[projectId])
    const list = listed ?? { branches: [] }
    const other = findOtherHead(list, { headBranch: branch, headSha, remote })
    if (!other) return list
    toast.danger(
      other === 'remote'
        ? t('{branch} on {remote} has different commits from this pull request. Reload it, then try again.', {
            branch,
            remote,
          })
        : t('Your branch {branch} has different commits from this pull request. Pull or rename it first.', {
            branch,
          }),
    )
    return undefined
  }

  return {
    project,
    headBranch,
    availability,
    busy,
    canOpenInApp: Boolean(headBranch && (worktreePath ?? existingWorktree) && !unreachable),

    openExistingWorktree() {
      if (!availability.openExisting && existingWorktree) showWorktree(existingWorktree.path)
    },

    checkoutInNewWorktree: () =>
      run('worktree', async (branch) => {
        // These values come from the render in which the user clicked. `run` has already checked
        // the project, but the check here is needed for its type inside the callback.
        if (availability.newWorktree || !project) return
        const list = await fetchHead(branch)
        if (!list) return
        // A local branch is used as it is, which `fetchHead` allowed only because it ends at the
        // shown commit. Otherwise a new one is created from the remote branch, for example `fix`
        // from 'origin/fix'.
        const isLocal = list.branches.some(({ name, isRemote }) => !isRemote && name === branch)
        const { path } = await addProjectWorktree(project, {
          branch,
          createBranch: !isLocal,
          ...(!isLocal && { startPoint: `${remote}/${branch}` }),
          transferUncommitted: false,
          keepChangesInSource: false,
        })
        setUpNewWorktree(project, path, { trackGitState: false })
        await refreshProjectGitStatus(project, 'manual')
        // The user may have moved on by now, so this can do nothing. The message after it still
        // tells them that the checkout is done.
        showWorktree(path)
        toast.success(t('{branch} is checked out in its own worktree.', { branch }))
      }),

    checkoutInRepository: () =>
      run('repository', async (branch) => {
        if (availability.inRepository || !project || !(await fetchHead(branch))) return
        // `switchBranch` can end early without an error, if there are uncommitted changes. This
        // flag keeps the success message from showing then.
        let isSwitched = false
        const switchBranch = async () => {
          // Asks for the status again, because files may have changed during the fetch or while
          // waiting for a running commit. The check that was made in the render can't know about
          // that.
          const now = await callHost('getGitStatus', { projectLocation: location })
          git().setStatus(projectId, now)
          if (hasUncommittedChanges(now)) {
            toast.danger(t('The project has uncommitted changes. Commit or discard them first.'))
            return
          }
          const request = { projectLocation: location, branch, createNew: false, remote }
          const head = await agreeingToLoss((mayLose) => callHost('gitSwitchBranch', { ...request, mayLose }))
          // Reads the status again after the switch and replaces just the fields in `head`, so an
          // update that arrived in the meantime isn't lost. Without a stored status there is
          // nothing to merge into.
          const held = git().statuses[projectId]
          if (held) git().setStatus(projectId, { ...held, ...head })
          isSwitched = true
        }
        // If a commit is running in this folder, wait for it before switching the branch, because it belongs
        // on the previous branch.
        const checkout = { storeKey: gitReviewPanelKey(projectId) }
        await withActionPhase(checkout, 'switching-branch', switchBranch, { waits: true })
        if (!isSwitched) return
        await refreshProjectGitStatus(project, 'manual')
        toast.success(t('The project is on {branch} now.', { branch }))
      }),

    openWorktreeInApp() {
      // A worktree that the review already shows wins over the one found by branch.
      const path = worktreePath ?? existingWorktree?.path
      if (!path || !headBranch) return
      onClose()
      uncoverPanes()
      // Falls back to the pull request's branch if the worktree isn't in the list or has no branch
      // name.
      const branch = worktrees.find((worktree) => worktree.path === path)?.branch || headBranch
      openNewThreadInWorktree(projectId, path, branch)
    },
  }
}
