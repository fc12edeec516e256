import { notBuiltView } from '../../contracts/notBuilt.ts'

export const ProjectNotesPanel = notBuiltView<{ projectId: string }>('project notes')
