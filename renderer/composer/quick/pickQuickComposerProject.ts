import { isHomeProject, type Project } from '../../contracts/records/projects/project.ts'
import type { AppState } from '../../state/app/types.ts'
import { selectActiveProjectId } from '../../state/selectors/panes.ts'

/**
 * Returns the project to show in the quick composer. Prefers the user's selection, then the project in the
 * main window, then the one that was shown last.
 */
export function pickQuickComposerProject(
  state: Pick<AppState, 'projects' | 'threads' | 'view'>,
  selectedId: string | undefined,
  homeScopeEnabled: boolean,
  lastShownId?: string,
): Project | undefined {
  const usable = state.projects.filter((project) =>
    isHomeProject(project) ? homeScopeEnabled : !project.disabled,
  )
  const wishes = [
    selectedId,
    selectActiveProjectId(state),
    lastShownId,
    state.threads.find(({ archived }) => !archived)?.projectId,
  ]
  const wished = wishes.flatMap((wish) => usable.find(({ id }) => id === wish) ?? [])
  return wished[0] ?? usable.find(isHomeProject) ?? usable[0]
}
