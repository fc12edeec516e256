import type { ProjectLocation } from '../../../contracts/records/projects/location.ts'
import { isHomeProject } from '../../../contracts/records/projects/project.ts'
import { projectConnectionKey } from '../../../projects/machines/machine.ts'
import { useActiveProjectId } from '../../../state/selectors/panes.ts'
import { useProject } from '../../../state/selectors/records.ts'

/** Of the project on the screen, when it lives on the machine that the page is about. */
export function useFocusedProjectLocation(connectionKey: string | undefined): ProjectLocation | undefined {
  const project = useProject(useActiveProjectId())
  if (!project || isHomeProject(project)) return undefined
  return projectConnectionKey(project) === connectionKey ? project.location : undefined
}
