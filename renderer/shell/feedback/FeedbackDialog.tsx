import { notBuiltView } from '../../contracts/notBuilt.ts'

export const FeedbackDialog = notBuiltView('feedback dialog')
