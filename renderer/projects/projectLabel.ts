import { isHomeProject, type Project } from '../contracts/records/projects/project.ts'
import { msg, t } from '../frame/text/t.ts'

export const HOME_LABEL = msg('Home', 'the home folder, as a project')

/** A project as lists name it. The home folder has no name of the user's. */
export const projectLabel = (project: Project): string =>
  isHomeProject(project) ? t(HOME_LABEL) : project.name
