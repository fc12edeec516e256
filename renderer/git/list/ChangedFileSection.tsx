import { ChevronRight } from 'lucide-react'
import { use, useCallback, useMemo, useState } from 'react'
import { type GitFileChange, isIncludedInCommitAll } from '../../contracts/records/git/gitStatus.ts'
import { DiffStatChip } from '../../frame/controls/DiffStatChip.tsx'
import { useLongPress } from '../../frame/controls/useLongPress.ts'
import { useCoarseInput, useCompactLayout } from '../../runtime/values/viewport.ts'
import type { Review } from '../reviewTarget.ts'
import { ChangedFileRow } from './ChangedFileRow.tsx'
import { compareGitFileChanges } from './compareGitFileChanges.ts'
import { GitMobileActionSheetContext } from './GitMobileActionSheets.tsx'
import { groupActions, RowActionButtons, UNTIL_ACTIONS_SHOW } from './rowActions.tsx'
import { StackedDiffRow } from './StackedDiffRow.tsx'
import { VirtualRowList } from './VirtualRowList.tsx'

export type FileSelection = Pick<GitFileChange, 'path' | 'staged'>

/**
 * In the side panel, pressing a file opens its diff below it. In the full-window review, it selects the diff
 * beside the list.
 */
export type ListMode =
  | { mode: 'panel'; wrapLines: boolean }
  | { mode: 'overlay'; selected: FileSelection | undefined; onSelectFile: (file: FileSelection) => void }

type Props = {
  review: Review
  kind: 'conflicts' | 'staged' | 'unstaged'
  title: string
  files: readonly GitFileChange[]
  list: ListMode
  scroller: HTMLElement | null
}

const pathOf = ({ path }: GitFileChange) => path

export function ChangedFileSection({ review, kind, title, files, list, scroller }: Props) {
  const [isOpen, setOpen] = useState(true)
  const [expanded, setExpanded] = useState<ReadonlySet<string>>(new Set())
  const rows = useMemo(() => files.toSorted(compareGitFileChanges), [files])
  const isCompact = useCompactLayout()
  const isTouch = useCoarseInput()
  const sheets = use(GitMobileActionSheetContext)
  const staged = kind === 'staged'
  const hasActions = kind !== 'conflicts' && files.some(isIncludedInCommitAll)
  const hasButtons = hasActions && !sheets
  const longPress = useLongPress(
    sheets && hasActions ? () => sheets.openGroupMenu({ title, staged, files }) : undefined,
  )
  const total = (count: 'insertions' | 'deletions') => files.reduce((sum, file) => sum + file[count], 0)

  const toggle = useCallback(({ path }: GitFileChange) => {
    setExpanded((held) => {
      const next = new Set(held)
      if (!next.delete(path)) next.add(path)
      return next
    })
  }, [])

  const renderRow = (file: GitFileChange) =>
    list.mode === 'panel' ? (
      <StackedDiffRow
        review={review}
        file={file}
        isExpanded={expanded.has(file.path)}
        wrapLines={list.wrapLines}
        onToggle={toggle}
      />
    ) : (
      <ChangedFileRow
        review={review}
        file={file}
        isSelected={list.selected?.path === file.path && list.selected.staged === staged}
        onPress={list.onSelectFile}
      />
    )

  return (
    <section aria-label={title}>
      <div className="group/row flex h-row items-center gap-1 pe-6" {...longPress}>
        <button
          type="button"
          aria-expanded={isOpen}
          className="flex h-full min-w-0 flex-1 items-center gap-1.5 rounded-md ps-2 text-xs font-medium text-muted -outline-offset-2 outline-focus hover:text-foreground focus-visible:outline-2"
          onClick={() => setOpen(!isOpen)}
        >
          <ChevronRight className={`size-3.5 shrink-0 ${isOpen ? 'rotate-90' : ''}`} />
          <span className="truncate">{title}</span>
          <span className="font-normal tabular-nums">{`(${files.length})`}</span>
        </button>
        <span className={`flex shrink-0 ${hasButtons ? UNTIL_ACTIONS_SHOW : ''}`}>
          <DiffStatChip
            animated={kind !== 'conflicts'}
            insertions={total('insertions')}
            deletions={total('deletions')}
          />
        </span>
        {hasButtons && <RowActionButtons actions={groupActions(review, staged, files)} />}
      </div>
      {isOpen && (
        <VirtualRowList
          rows={rows}
          keyOf={pathOf}
          scroller={scroller}
          rowHeight={isCompact ? 44 : isTouch ? 36 : 28}
          keptKeys={expanded}
        >
          {renderRow}
        </VirtualRowList>
      )}
    </section>
  )
}
