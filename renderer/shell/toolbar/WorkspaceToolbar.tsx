import { notBuiltView } from '../../contracts/notBuilt.ts'

export const WorkspaceToolbar = notBuiltView('toolbar')
