import { useEffect, useLayoutEffect } from 'react'
import { refreshProjectBranches } from '../../composer/branches/branchActions.ts'
import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import { hasUncommitted } from '../../contracts/records/git/gitStatus.ts'
import { isHomeProject } from '../../contracts/records/projects/project.ts'
import { useAppStore } from '../../state/app/store.ts'
import type { DraftWorktreeSelection } from '../../state/drafts/draftsSlice.ts'
import { useGitStatusStore } from '../../state/git/useGitStatusStore.ts'
import {
  reloadProjectDraft,
  setDraftChoices,
  takeOverDraftChoices,
  useDraftChoices,
} from '../../threads/submissions/draftChoices.ts'
import { draftIdOf } from './draftIdOf.ts'
import { worktreeRequestFields } from './submitDraftLaunch.ts'
import type { ThreadDraftViewProps } from './types.ts'
import { type DraftSelectionState, isUnwritten, type WorktreeMode } from './useDraftSelection.ts'

export type DraftWorktree = ReturnType<typeof useDraftWorktree>

/** Determines where the thread works: in the project's folder, in an existing worktree or in a new one. */
export function useDraftWorktree(
  props: ThreadDraftViewProps,
  choice: DraftSelectionState,
  /** In an experiment, each agent gets a new worktree, so only the base branch can be selected. */
  isExperiment: boolean,
) {
  const { project, isolatedDraft } = props
  const { id: projectId } = project
  const draftId = draftIdOf(props)
  const isOffered = !isolatedDraft && !isHomeProject(project)
  const currentBranch = useGitStatusStore(
    (git) => git.statuses[projectId]?.branch || git.branches[projectId]?.current,
  )
  const isRepository = useGitStatusStore((git) => git.statuses[projectId]?.isRepo)
  const hasChanges = useGitStatusStore(({ statuses: { [projectId]: status } }) =>
    Boolean(status && hasUncommitted(status)),
  )
  // Ignore the project's default branch for new worktrees if it was deleted.
  const usualBase = useGitStatusStore(({ branches: { [projectId]: list } }) =>
    !list || list.branches.some(({ name }) => name === project.worktreeBaseBranch)
      ? project.worktreeBaseBranch
      : undefined,
  )
  useEffect(() => {
    if (isOffered) ignoreFailure(refreshProjectBranches(projectId))
  }, [isOffered, projectId])

  const { worktree: chosen, movesChanges } = useDraftChoices(isOffered ? draftId : undefined)
  const choose = (worktree: DraftWorktreeSelection | undefined) => {
    const { isOfLaunch } = chosen ?? {}
    setDraftChoices(draftId, { worktree: worktree && { ...(isOfLaunch && { isOfLaunch }), ...worktree } })
  }
  // If the draft has no text, reset its worktree and tools, because the user had selected them for an earlier
  // text. Otherwise, the next thread could work in an old worktree, or take the user's uncommitted changes
  // along into a new one. Also reset the agent if it only replaced one that doesn't support the selected
  // mode.
  useLayoutEffect(() => {
    if (isolatedDraft) return
    // Read the draft again before checking whether it is empty, because another tab may have changed its
    // text.
    reloadProjectDraft(draftId)
    const unchosen = { worktree: undefined, movesChanges: undefined, tools: undefined }
    if (isUnwritten(draftId)) setDraftChoices(draftId, unchosen)
    else takeOverDraftChoices(draftId)
  }, [isolatedDraft, draftId])
  const asked = useAppStore((state) =>
    isOffered ? state.pendingDraftWorktreeSelections[draftId] : undefined,
  )
  useLayoutEffect(() => {
    if (!asked) return
    setDraftChoices(draftId, { worktree: asked })
    useAppStore.getState().clearPendingDraftWorktreeSelection(draftId)
  }, [asked, draftId])

  const isAvailable = isOffered && isRepository !== false
  const existing = chosen?.worktreePath ? chosen : undefined
  const newMode = movesChanges ? 'new-with-changes' : 'new'
  const ownMode: WorktreeMode = choice.worktreeMode === 'none' && !chosen?.isOfLaunch ? 'none' : newMode
  const wanted = isAvailable && !existing ? (isExperiment ? 'new' : ownMode) : 'none'
  const mode = wanted === 'new-with-changes' && !hasChanges ? 'new' : wanted
  // If the new worktree gets the user's uncommitted changes, it must start from the branch of these changes.
  const defaultBase = (mode !== 'new-with-changes' && usualBase) || currentBranch
  const base = mode !== 'none' && chosen?.isWorktree ? chosen : undefined
  return {
    isAvailable,
    isExperiment,
    mode,
    hasChanges,
    currentBranch,
    existing,
    branch: existing?.branch ?? (mode === 'none' ? currentBranch : (base?.baseBranch ?? defaultBase)),
    choose,
    changeMode(next: WorktreeMode): void {
      if (existing || next !== 'new') choose(undefined)
      setDraftChoices(draftId, { movesChanges: next === 'new-with-changes' || undefined })
      choice.changeWorktreeMode(next)
    },
    requestFields: () => worktreeRequestFields(mode, existing ?? base, defaultBase),
  }
}
