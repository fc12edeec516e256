import { t } from '../../frame/text/t.ts'
import { toast } from '../../frame/toast/toast.ts'
import type { ReviewTarget } from '../reviewTarget.ts'
import {
  type GitReviewPanelState,
  getGitReviewPanelState,
  useGitReviewActionStore,
} from '../useGitReviewActionStore.ts'
import { patchPanel } from './runPanelAction.ts'

/**
 * Offers to restore a text of the user that an agent has replaced. The user couldn't do that with Ctrl+Z,
 * which only undoes typing.
 */
export function offerFormerText(
  panel: Pick<ReviewTarget, 'storeKey'>,
  generated: 'commitGen' | 'prGen',
  former: Partial<GitReviewPanelState>,
): void {
  const key = toast.info(t('Your text was replaced.'), {
    timeout: 0,
    actionProps: { children: t('Undo'), onPress: () => patchPanel(panel, former) },
    onClose: () => stop(),
  })
  // Withdraw the offer when the new text is committed or sent, because the field is then used for another
  // text.
  const stop = useGitReviewActionStore.subscribe(() => {
    if (getGitReviewPanelState(panel.storeKey)[generated] === null) toast.close(key)
  })
}
