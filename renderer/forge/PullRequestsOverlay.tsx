import { notBuiltView } from '../contracts/notBuilt.ts'

export const PullRequestsOverlay = notBuiltView('pull requests')
