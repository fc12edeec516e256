import { t } from '../../frame/text/t.ts'
import { toast } from '../../frame/toast/toast.ts'
import { type GitReviewPanelState, useGitReviewActionStore } from '../useGitReviewActionStore.ts'
import { patchPanel } from './runPanelAction.ts'

/** Notes what is to follow once an agent has written the text for it. That may take a minute, and phones end a page sooner. */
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

/** For the start of the page. What the last one had yet to do is the user's to begin again: they may have gone on meanwhile. */
export function tellOfLostWriting(): void {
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
