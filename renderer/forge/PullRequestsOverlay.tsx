/*
 * Fills the place of the pull requests overlay with `notBuiltScreen`.
 */
import { notBuiltScreen } from '../frame/notBuiltScreen.tsx'

export const PullRequestsOverlay = notBuiltScreen('pull requests')
