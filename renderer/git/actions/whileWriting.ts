import { t } from '../../frame/text/t.ts'
import { toast } from '../../frame/toast/toast.ts'
import { type GitReviewPanelState, useGitReviewActionStore } from '../useGitReviewActionStore.ts'
import { patchPanel } from './runPanelAction.ts'

/**
 * Stores that an action, such as a commit, is waiting for a text from an agent. This may take a minute, and
 * phones may close the page meanwhile. After a reload, the page then reports that the action wasn't carried
 * out.
 */
export async function whileWriting<Result>(
  panel: { storeKey: string },
  writesFor: GitReviewPanelState['writesFor'],
  write: () => Promise<Result>,
): Promise<Result> {
  patchPanel(panel, { writesFor })
  try {
    return await write()
  } finally {
    patchPanel(panel, { writesFor: null })
  }
}

/**
 * Call when the page loads. Reports the actions that were waiting for an agent's text when the last page was
 * closed, but doesn't resume them: the user may have moved on.
 */
export function notifyLostActions(): void {
  for (const [storeKey, { writesFor, actionPhase }] of Object.entries(
    useGitReviewActionStore.getState().panels,
  )) {
    if (!writesFor || actionPhase) continue
    patchPanel({ storeKey }, { writesFor: null })
    const sentence =
      writesFor === 'commit'
        ? t('Nothing was committed: Quorvane was reloaded before the message was written.')
        : t('No pull request was created: Quorvane was reloaded before its summary was written.')
    toast.warning(sentence, { timeout: 10_000 })
  }
}
