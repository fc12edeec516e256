import { notBuiltView } from '../../contracts/notBuilt.ts'

export const MoveThreadDialog = notBuiltView<{ sourceThreadId: string }>('dialog for moving a thread')
