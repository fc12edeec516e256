/*
 * Fills the place of the pull request list with `notBuiltScreen`.
 */
import { notBuiltScreen } from '../frame/notBuiltScreen.tsx'

export const PullRequestsView = notBuiltScreen<{
  desktopId?: string
  onDesktopChange?: (desktopId: string) => void
}>('list of pull requests')
