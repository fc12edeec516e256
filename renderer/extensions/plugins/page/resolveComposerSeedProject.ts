import { isHomeProject, type Project } from '../../../contracts/records/projects/project.ts'
import { callHost } from '../../../runtime/bridge.ts'
import { useAppStore } from '../../../state/app/store.ts'
import { selectActiveProjectId } from '../../../state/selectors/panes.ts'

/**
 * Returns the project for a new thread: the current one, that of the last draft, or Home (the user's home
 * folder).
 */
export async function resolveComposerSeedProject(): Promise<Project> {
  const app = useAppStore.getState()
  for (const id of [selectActiveProjectId(app), app.lastDraftProjectId]) {
    const project = app.projects.find((each) => each.id === id)
    if (project) return project
  }
  return app.projects.find(isHomeProject) ?? app.ensureHomeProject(await callHost('getHomeScopeLocation'))
}
