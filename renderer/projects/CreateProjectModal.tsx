import { notBuiltView } from '../contracts/notBuilt.ts'

export const CreateProjectModal = notBuiltView('dialog for a new project')
