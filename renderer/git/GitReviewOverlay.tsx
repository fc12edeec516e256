import { ArrowLeft, Columns2, Rows2 } from 'lucide-react'
import { useEffect, useState } from 'react'
import { EmptyState } from '../frame/controls/EmptyState.tsx'
import { IconButton } from '../frame/controls/IconButton.tsx'
import { SegmentedTabs, tabCountTrailing } from '../frame/controls/SegmentedTabs.tsx'
import { t } from '../frame/text/t.ts'
import { RemoteServerChip } from '../projects/icons/ProjectIcon.tsx'
import { useProjectRemoteInfo } from '../projects/machines/useProjectMachines.ts'
import { projectLabel } from '../projects/projectLabel.ts'
import { useCompactLayout } from '../runtime/values/viewport.ts'
import { useCloseOnEscape } from '../shell/overlays/useCloseOnEscape.ts'
import { usePageAboveKeyboard } from '../shell/phone/useRoomAboveKeyboard.ts'
import { PageLayout } from '../shell/frame/PageLayout.tsx'
import type { DiffLayout } from './diff/DiffLinesView.tsx'
import { useGitFindStore } from './find/useGitFindStore.ts'
import { GitReviewPanel } from './GitReviewPanel.tsx'
import type { FileSelection } from './list/ChangedFileSection.tsx'
import { GitMobileActionSheets } from './list/GitMobileActionSheets.tsx'
import { type DiffFilter, effectiveFilter, filesOfFilter } from './overlay/diffEntries.ts'
import { GitDiffContent } from './overlay/GitDiffContent.tsx'
import { OverlayColumn } from './overlay/OverlayColumn.tsx'
import { GitReviewPanelBody } from './panel/GitReviewPanelBody.tsx'
import { BranchSummary, RefreshButton } from './panel/toolbarControls.tsx'
import { type GitReviewProps, useGitReview } from './panel/useGitReview.ts'

type Props = GitReviewProps & { onClose: () => void }

/** The changes of a checkout in the full window, with the list of files beside the diffs. */
export function GitReviewOverlay(props: Props) {
  usePageAboveKeyboard()
  if (!useCompactLayout()) return <WideReview {...props} />
  return (
    <PageLayout
      title={t('Review')}
      compactTitle={t('Review')}
      onCompactBack={props.onClose}
      sidebar={null}
      content={<GitReviewPanel {...props} hideToolbar compactHeaderActions />}
    />
  )
}

function WideReview(props: Props) {
  const state = useGitReview(props, true)
  const { review, status, refreshKey } = state
  const [selection, setSelection] = useState<FileSelection>()
  const [layout, setLayout] = useState<DiffLayout>('split')
  const [chosenFilter, setFilter] = useState<DiffFilter>('changes')
  useEffect(() => useGitFindStore.getState().close, [])

  const filter = status ? effectiveFilter(status, chosenFilter) : chosenFilter
  const files = { changes: status ? filesOfFilter(status, 'changes') : [], staged: status?.staged ?? [] }
  // Keep the selected file selected when it is staged or unstaged.
  const candidates = [...files.changes, ...files.staged].filter(({ path }) => path === selection?.path)
  const selected = candidates.find(({ staged }) => staged === selection?.staged) ?? candidates[0]
  const filterTab = (id: DiffFilter, label: string) => ({
    id,
    label,
    trailing: tabCountTrailing(files[id].length),
    disabled: files[id].length === 0,
  })

  const escapeRef = useCloseOnEscape((surface) => {
    const comment = findTypedComment(surface)
    if (comment) comment.focus()
    else if (selected) setSelection(undefined)
    else props.onClose()
  })

  const header = (
    <div ref={escapeRef} className="flex min-w-0 flex-1 items-center gap-2">
      <span className="max-w-48 shrink-0 truncate text-sm font-medium">{projectLabel(props.project)}</span>
      <RemoteServerChip info={useProjectRemoteInfo(props.project)} />
      <BranchSummary {...state} />
      {selected && (
        <>
          <IconButton size="sm" label={t('Back to all files')} onPress={() => setSelection(undefined)}>
            <ArrowLeft />
          </IconButton>
          <span className="truncate text-sm">{selected.path}</span>
        </>
      )}
      <span className="flex-1" />
      {!selected && files.changes.length + files.staged.length > 0 && (
        <SegmentedTabs
          shape="rounded"
          className="shrink-0"
          ariaLabel={t('Diffs to show')}
          tabs={[filterTab('changes', t('Changes')), filterTab('staged', t('Staged'))]}
          active={filter}
          onChange={setFilter}
        />
      )}
      <span className="flex shrink-0 gap-0.5">
        <IconButton
          size="sm"
          label={t('Side by side')}
          isActive={layout === 'split'}
          onPress={() => setLayout('split')}
        >
          <Columns2 />
        </IconButton>
        <IconButton
          size="sm"
          label={t('Unified')}
          isActive={layout === 'unified'}
          onPress={() => setLayout('unified')}
        >
          <Rows2 />
        </IconButton>
        <RefreshButton {...state} />
      </span>
    </div>
  )
  const sidebar = (
    <OverlayColumn onClose={props.onClose}>
      <GitMobileActionSheets review={review}>
        <GitReviewPanelBody
          {...state}
          list={{ mode: 'overlay', selected, onSelectFile: setSelection }}
          onMergeAndRemove={props.onMergeAndRemove}
        />
      </GitMobileActionSheets>
    </OverlayColumn>
  )
  const content = status?.isRepo ? (
    <GitDiffContent {...{ review, status, selected, filter, layout, refreshKey }} />
  ) : (
    status && !status.isFolderGone && <EmptyState title={t("This folder isn't a git repository.")} />
  )
  return <PageLayout title={t('Review')} contentHeaderChildren={header} sidebar={sidebar} content={content} />
}

/**
 * Returns the text field of an unfinished comment in the visible diff, so that Escape doesn't close the diff
 * and the comment with it. Ignores the list of all diffs while a selected file hides it, because the list
 * keeps its comments.
 */
function findTypedComment(surface: Element): HTMLTextAreaElement | undefined {
  const fields = surface.querySelectorAll<HTMLTextAreaElement>('.quorvane-diff-comment textarea')
  return [...fields].find((field) => field.value.trim() && !field.closest('.invisible'))
}
