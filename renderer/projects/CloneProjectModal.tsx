import { notBuiltView } from '../contracts/notBuilt.ts'

export const CloneProjectModal = notBuiltView('dialog for cloning')
