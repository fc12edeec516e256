import { Archive, Trash2, WrapText } from 'lucide-react'
import { useState } from 'react'
import { useSharedSettingsStore } from '../contracts/settings/sharedSettingsStore.ts'
import { IconButton } from '../frame/controls/IconButton.tsx'
import { t } from '../frame/text/t.ts'
import { useCompactLayout } from '../runtime/values/viewport.ts'
import { MobilePageHeaderActions } from '../shell/phone/pageSlots.tsx'
import { usePanelStore } from '../state/panels/usePanelStore.ts'
import { usePanelTabShown } from '../state/selectors/panels.ts'
import { GitMobileActionSheets } from './list/GitMobileActionSheets.tsx'
import { GitReviewPanelBody } from './panel/GitReviewPanelBody.tsx'
import { BranchSummary, RefreshButton } from './panel/toolbarControls.tsx'
import { type GitReviewProps, useGitReview } from './panel/useGitReview.ts'

export type GitReviewPanelProps = GitReviewProps & {
  onRemove?: (() => void) | undefined
  hideToolbar?: boolean | undefined
  /** Shows the refresh button in the header of the phone's page. */
  compactHeaderActions?: boolean | undefined
}

/** The changes of one checkout with their diffs, and the git actions for them. */
export function GitReviewPanel(props: GitReviewPanelProps) {
  const { onRemove, onMergeAndRemove, hideToolbar, compactHeaderActions } = props
  const state = useGitReview(props, useIsReviewVisible())
  const [wrapLines, setWrapLines] = useState(false)
  const archives = useSharedSettingsStore(({ threadRemoveAction }) => threadRemoveAction === 'archive')
  const body = (
    <GitReviewPanelBody {...state} list={{ mode: 'panel', wrapLines }} onMergeAndRemove={onMergeAndRemove} />
  )

  return (
    <div className="quorvane-git-review-panel flex h-full min-h-0 min-w-0 flex-col">
      {!hideToolbar && (
        <div className="flex h-toolbar shrink-0 items-center gap-0.5 border-b border-border px-1">
          <BranchSummary {...state} />
          <span className="flex-1" />
          {onRemove && (
            <IconButton
              size="sm"
              label={archives ? t('Archive the threads of this worktree') : t('Delete worktree')}
              onPress={onRemove}
            >
              {archives ? <Archive /> : <Trash2 />}
            </IconButton>
          )}
          <IconButton
            size="sm"
            label={t('Wrap lines')}
            tooltip={wrapLines ? t("Don't wrap lines") : t('Wrap lines')}
            isActive={wrapLines}
            onPress={() => setWrapLines(!wrapLines)}
          >
            <WrapText />
          </IconButton>
          <RefreshButton {...state} />
        </div>
      )}
      {compactHeaderActions && (
        <MobilePageHeaderActions>
          <RefreshButton {...state} isRound />
        </MobilePageHeaderActions>
      )}
      <GitMobileActionSheets review={state.review}>{body}</GitMobileActionSheets>
    </div>
  )
}

function useIsReviewVisible(): boolean {
  const isCompact = useCompactLayout()
  const isTabShown = usePanelTabShown('git')
  return usePanelStore(
    ({ gitOverlayOpen, mobileUtilityPage, rightPanelTab }) =>
      gitOverlayOpen ||
      (isCompact ? mobileUtilityPage === 'workspace' && rightPanelTab !== 'files' : isTabShown),
  )
}
