import { notBuiltView } from '../../contracts/notBuilt.ts'

export const MoveThreadDialog = notBuiltView('dialog for moving a thread')
