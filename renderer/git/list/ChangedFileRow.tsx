import { memo } from '../../frame/text/memo.ts'
import { t } from '../../frame/text/t.ts'
import { hasGitPathMarker } from './hasGitPathMarker.ts'
import { ChevronRight, FolderGit2, Settings2 } from 'lucide-react'
import { type DragEvent, use, useState } from 'react'
import { PathLabel } from '../../frame/controls/PathLabel.tsx'
import { COMPOSER_FILE_DRAG_TYPE, composerFileDrag } from '../../composer/composerFileDrag.ts'
import {
  type GitFileChange,
  isOtherRepository,
  isIncludedInCommitAll,
} from '../../contracts/records/git/gitStatus.ts'
import { FileIcon } from '../../frame/fileIcons/FileIcon.tsx'
import { DiffStatChip } from '../../frame/controls/DiffStatChip.tsx'
import { useLongPress } from '../../frame/controls/useLongPress.ts'
import type { Review } from '../reviewTarget.ts'
import { GitMobileActionSheetContext } from './GitMobileActionSheets.tsx'
import { GitStatusLetterBadge } from './GitStatusLetterBadge.tsx'
import { fileRowActions, RowActionButtons, UNTIL_ACTIONS_SHOW } from './rowActions.tsx'

type Props = {
  review: Review
  file: GitFileChange
  /** Whether the diff is open below this row, in lists that show it there. */
  isExpanded?: boolean
  /** Whether the file's diff is open beside the list, in lists that show it there. */
  isSelected?: boolean
  onPress: (file: GitFileChange) => void
}

export const ChangedFileRow = memo(function ChangedFileRow({
  review,
  file,
  isExpanded,
  isSelected,
  onPress,
}: Props) {
  const { path, oldPath, status, insertions, deletions } = file
  const sheets = use(GitMobileActionSheetContext)
  const longPress = useLongPress(sheets ? () => sheets.openFileMenu(file) : undefined)
  // Render a row's buttons on first hover or focus: otherwise they would be half of the list's elements.
  const [wasVisited, setVisited] = useState(false)
  const isStacked = isExpanded !== undefined

  function handleDragStart({ dataTransfer }: DragEvent): void {
    const { projectLocation, project } = review
    const root = { projectLocation, remoteServerId: project.remoteServerId }
    dataTransfer.setData(COMPOSER_FILE_DRAG_TYPE, composerFileDrag({ path, type: 'file' }, root))
    dataTransfer.effectAllowed = 'copy'
  }

  return (
    <div
      role="group"
      aria-label={path}
      className={`group/row flex h-row items-center gap-1 pe-2 text-sm ${isStacked ? '' : 'rounded-md'} ${isSelected ? 'bg-row-active' : 'hover:bg-row-hover'}`}
      {...longPress}
      onPointerOver={() => setVisited(true)}
      onFocus={() => setVisited(true)}
    >
      <button
        type="button"
        aria-expanded={isExpanded}
        aria-current={isSelected}
        draggable={!sheets}
        className="flex h-full min-w-0 flex-1 items-center gap-1.5 rounded-md ps-2 text-start -outline-offset-2 outline-focus focus-visible:outline-2"
        onDragStart={handleDragStart}
        onClick={() => onPress(file)}
      >
        {isStacked && (
          <ChevronRight className={`size-3.5 shrink-0 text-muted ${isExpanded ? 'rotate-90' : ''}`} />
        )}
        <FileIcon path={path} className="size-4 shrink-0" />
        <PathLabel
          path={path}
          title={oldPath ? `${oldPath} → ${path}` : path}
          basenameClassName={status === 'D' ? 'text-muted line-through' : 'text-foreground'}
          dirClassName="text-xs text-muted"
        />
        {hasGitPathMarker(path) && (
          <span title={t('This file changes how git behaves')} className="shrink-0 text-muted">
            <Settings2 aria-hidden className="size-3" />
          </span>
        )}
        {!isIncludedInCommitAll(file) && (
          <span
            title={
              isOtherRepository(file)
                ? t('This is a separate repository. Commit its files there.')
                : file.hasOnlyNewFiles
                  ? t('This submodule has new files. Commit them there.')
                  : t('This submodule has changed files. Commit them there.')
            }
            className="shrink-0 text-muted"
          >
            <FolderGit2 aria-hidden className="size-3" />
          </span>
        )}
      </button>
      <span className={`flex shrink-0 ${sheets ? '' : UNTIL_ACTIONS_SHOW}`}>
        <DiffStatChip insertions={insertions} deletions={deletions} />
      </span>
      {!sheets && wasVisited && <RowActionButtons actions={fileRowActions(review, file)} />}
      <GitStatusLetterBadge status={status} />
    </div>
  )
})
