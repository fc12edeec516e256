import type { ProjectLocation } from '../../../contracts/records/projects/location.ts'
import { isHomeProject } from '../../../contracts/records/projects/project.ts'
import { projectConnectionKey } from '../../../projects/machines/machine.ts'
import { useActiveProjectId } from '../../../state/selectors/panes.ts'
import { useProject } from '../../../state/selectors/records.ts'

/** Returns the location of the current project, if it is on the page's machine. */
export function useFocusedProjectLocation(connectionKey: string | undefined): ProjectLocation | undefined {
  const project = useProject(useActiveProjectId())
  if (!project || isHomeProject(project)) return undefined
  return projectConnectionKey(project) === connectionKey ? project.location : undefined
}
