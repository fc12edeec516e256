import { startTransition } from 'react'
import { isHomeProject, type Project } from '../../../contracts/records/projects/project.ts'
import { useSharedSettingsStore } from '../../../contracts/settings/sharedSettingsStore.ts'
import { useAppStore } from '../../../state/app/store.ts'
import { selectActiveProjectId } from '../../../state/selectors/panes.ts'
import { projectsInWorkspace } from './cycleThread.ts'
import { beginThreadNavigation } from './navigateToThread.ts'
import { isProjectHostOffline } from '../../../remote/servers/availability.ts'

/** Opens the draft of a new thread, by default in the project that the user most likely means. */
export function openNewThreadDraft(projectId = defaultDraftProject()?.id): void {
  beginThreadNavigation()
  startTransition(() => {
    if (projectId) placeDraft(projectId)
    else useAppStore.getState().openHome()
  })
}

export function openNewThreadDraftSideBySide(projectId: string): void {
  beginThreadNavigation()
  startTransition(() => useAppStore.getState().openDraftSideBySide(projectId))
}

export function openNewThreadInWorktree(projectId: string, worktreePath: string, branch: string): void {
  beginThreadNavigation()
  startTransition(() => {
    useAppStore.getState().setPendingDraftWorktreeSelection(projectId, {
      branch,
      baseBranch: branch,
      isWorktree: true,
      worktreePath,
    })
    placeDraft(projectId)
  })
}

/**
 * Shows the project's draft, possibly in place of another project's draft. The text of the other one isn't
 * lost, because each project has its own draft.
 */
function placeDraft(projectId: string): void {
  const { view, openDraft, openDraftSideBySide } = useAppStore.getState()
  const isBesideThreads = useSharedSettingsStore.getState().newThreadMode === 'panel'
  if (isBesideThreads && view.kind === 'thread' && view.panes.length > 0) openDraftSideBySide(projectId)
  else openDraft(projectId)
}

/**
 * Returns the project for a new thread that the user starts while `project` is shown. That is the same
 * project, unless it is the home project (for work outside any folder) and the user has disabled it.
 */
export function draftProjectBeside(project: Project): Project | undefined {
  const { homeScopeEnabled } = useSharedSettingsStore.getState()
  return isHomeProject(project) && !homeScopeEnabled ? defaultDraftProject() : project
}

function defaultDraftProject(): Project | undefined {
  const state = useAppStore.getState()
  const { projects, lastDraftProjectId } = state
  const { homeScopeEnabled } = useSharedSettingsStore.getState()
  const isInScope = projectsInWorkspace()
  // Skip the home project (for work outside any folder) while the user has disabled it, because no list would
  // show its threads.
  const isEligible = (project: Project) =>
    isHomeProject(project)
      ? homeScopeEnabled && !isProjectHostOffline(project)
      : !project.disabled && isInScope(project)
  const eligible = projects.filter(isEligible)
  const find = (projectId: string | null) => eligible.find(({ id }) => id === projectId)
  return (
    find(selectActiveProjectId(state)) ??
    find(lastDraftProjectId) ??
    eligible.find(isHomeProject) ??
    eligible[0] ??
    projects.find((project) => !isHomeProject(project) && !project.disabled)
  )
}
