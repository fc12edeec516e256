import { isHomeProject, type Project } from '../contracts/records/projects/project.ts'
import { msg, t } from '../frame/text/t.ts'

export const HOME_LABEL = msg('Home', 'the home folder, as a project')

/**
 * Returns the name of a project for lists. The home project (for work outside any folder) has a translated
 * name.
 */
export const projectLabel = (project: Project): string =>
  isHomeProject(project) ? t(HOME_LABEL) : project.name
