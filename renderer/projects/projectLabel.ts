import { isHomeProject, type Project } from '../contracts/records/projects/project.ts'
import { t } from '../frame/text/t.ts'

/** A project as lists name it. The home folder has no name of the user's. */
export const projectLabel = (project: Project): string => (isHomeProject(project) ? t('Home') : project.name)
