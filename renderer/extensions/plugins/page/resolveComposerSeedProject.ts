import { isHomeProject, type Project } from '../../../contracts/records/projects/project.ts'
import { callHost } from '../../../runtime/bridge.ts'
import { useAppStore } from '../../../state/app/store.ts'
import { selectActiveProjectId } from '../../../state/selectors/panes.ts'

/** Where a new thread would begin now: in the project on the screen, in that of the last draft, or at home. */
export async function resolveComposerSeedProject(): Promise<Project> {
  const app = useAppStore.getState()
  for (const id of [selectActiveProjectId(app), app.lastDraftProjectId]) {
    const project = app.projects.find((each) => each.id === id)
    if (project) return project
  }
  return app.projects.find(isHomeProject) ?? app.ensureHomeProject(await callHost('getHomeScopeLocation'))
}
