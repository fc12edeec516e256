import { notBuiltView } from '../contracts/notBuilt.ts'

export const GitReviewOverlay = notBuiltView('git review overlay')
