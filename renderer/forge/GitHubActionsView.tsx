import { notBuiltView } from '../contracts/notBuilt.ts'

export const GitHubActionsView = notBuiltView('CI runs')
