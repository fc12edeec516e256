import { type Message, msg } from '../../frame/text/t.ts'
import type { ActionPhase } from '../useGitReviewActionStore.ts'

/** The label of a button while its action is running. */
export const PHASE_LABELS: Record<ActionPhase, Message> = {
  'generating-message': msg('Writing the message…'),
  committing: msg('Committing…'),
  pushing: msg('Pushing…'),
  pulling: msg('Pulling…'),
  syncing: msg('Syncing…'),
  merging: msg('Merging…'),
  'aborting-merge': msg('Aborting…'),
  'switching-branch': msg('Switching branches…'),
  'moving-changes': msg('Moving the changes…'),
  'generating-pr-summary': msg('Writing the summary…'),
  'creating-pr': msg('Creating the pull request…'),
}
