import { notBuiltView } from '../contracts/notBuilt.ts'

export const GitReviewPanel = notBuiltView('git review panel')
