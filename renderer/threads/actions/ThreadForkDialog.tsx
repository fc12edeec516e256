import { notBuiltView } from '../../contracts/notBuilt.ts'

export const ThreadForkDialog = notBuiltView('fork dialog')
