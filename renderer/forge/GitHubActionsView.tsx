/*
 * Fills the place of the CI runs view with `notBuiltScreen`.
 */
import { notBuiltScreen } from '../frame/notBuiltScreen.tsx'

export const GitHubActionsView = notBuiltScreen<{ projectId?: string; runId?: string }>('CI runs')
