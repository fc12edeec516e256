/*
 * Draws the changed files as a folder tree, with the files still to read on top and the viewed
 * ones in a section that starts closed. `ChangedFilesTree` splits the entries by view state and
 * builds a separate tree for each part; `TreeNodes` then renders it recursively. Which file is
 * active and which are viewed is decided by the parent, and clicks are passed back to it, while
 * the folding of folders is local state. Everything the rows need travels down in one context
 * object.
 */
import { Checkbox } from '@heroui/react/checkbox'
import { ChevronRight, Folder } from 'lucide-react'
import { type ReactNode, useDeferredValue, useMemo, useState } from 'react'
import { DiffStatChip } from '../../../../frame/controls/DiffStatChip.tsx'
import { t } from '../../../../frame/text/t.ts'
import { FileIcon } from '../../../../frame/fileIcons/FileIcon.tsx'
import { usePrFlowRoot } from '../prFlowRoot.ts'
import { buildChangedFileTree, type ChangedFileEntry, type FileNode, type TreeNode } from './changedFiles.ts'
import { FileChangeKindIcon } from './FileChangeKindIcon.tsx'
import { ChangedBadge } from './PrFileDiffSection.tsx'
import type { ViewStates } from './useChangesNavigation.ts'

/**
 * `viewStates` is undefined when viewed marks don't apply. Then the checkboxes and the count are
 * hidden and all files are listed as unread.
 */
type Props = {
  entries: readonly ChangedFileEntry[]
  viewStates: ViewStates | undefined
  activePath: string | undefined
  viewedDisabled: boolean
  viewedLabel: string
  isLoading: boolean
  onSelect: (path: string) => void
  onToggleViewed: (path: string) => void
}

type RowContext = Omit<Props, 'entries' | 'isLoading' | 'viewedLabel'> & {
  entriesByPath: ReadonlyMap<string, ChangedFileEntry>
  /**
   * Holds the closed folders rather than the open ones, so that folders start open, including
   * those that appear when the entries change.
   */
  closedFolders: ReadonlySet<string>
  onToggleFolder: (path: string) => void
}

const INDENT_REM = 0.5

/** The files that are left to review, followed by those that the user has viewed. */
export function ChangedFilesTree({ entries, isLoading, viewedLabel, ...rows }: Props) {
  const { viewStates } = rows
  const isFlow = usePrFlowRoot() !== undefined
  // The tree may have hundreds of rows, so render them after the first diff.
  const drawsRows = useDeferredValue(true, false)
  // Shared by both trees: a folder path that occurs among the unread and the viewed files is
  // closed or opened in both at once.
  const [closedFolders, setClosedFolders] = useState<ReadonlySet<string>>(new Set())
  const [isViewedOpen, setViewedOpen] = useState(false)
  const isViewed = ({ file }: ChangedFileEntry) => viewStates?.get(file.path) === 'viewed'
  const viewed = entries.filter(isViewed)
  // Everything that isn't exactly "viewed" belongs here, also the state "changed". A file that was
  // viewed and has changed since thus returns to the upper tree, where its row shows a badge.
  const unread = entries.filter((entry) => !isViewed(entry))
  const context: RowContext = {
    ...rows,
    entriesByPath: useMemo(() => new Map(entries.map((entry) => [entry.file.path, entry])), [entries]),
    closedFolders,
    onToggleFolder(path) {
      const next = new Set(closedFolders)
      // `delete` returns false if the folder wasn't in the set, which means it was open and must
      // be added. The set is copied first, because React ignores a state update with the same
      // object.
      if (!next.delete(path)) next.add(path)
      setClosedFolders(next)
    },
  }
  // Builds a tree from the given entries alone, so a folder doesn't show up in a part that has
  // none of its files. The rows find the rest of their data by path in the context.
  const tree = (shown: readonly ChangedFileEntry[]) => (
    <TreeNodes nodes={buildChangedFileTree(shown.map(({ file }) => file.path))} depth={0} context={context} />
  )
  return (
    <nav
      aria-label={t('Changed files')}
      className={`flex flex-col p-2 text-sm ${isFlow ? '' : 'h-full min-h-0'}`}
    >
      {viewStates && entries.length > 0 && (
        <p className="px-2 pb-1 text-xs text-muted tabular-nums">
          {t('{viewedCount} of {totalCount} files viewed', {
            viewedCount: viewed.length,
            totalCount: entries.length,
          })}
        </p>
      )}
      <div className={isFlow ? '' : 'min-h-0 flex-1 overflow-y-auto'}>
        {entries.length === 0 && (
          <p className="p-4 text-center text-xs text-muted">
            {isLoading ? t('Loading the changed files…') : t('No files changed.')}
          </p>
        )}
        {drawsRows && tree(unread)}
        {viewed.length > 0 && (
          <>
            <FoldingRow
              isOpen={isViewedOpen}
              title={viewedLabel}
              onPress={() => setViewedOpen(!isViewedOpen)}
            >
              {t('Viewed')} ({viewed.length})
            </FoldingRow>
            {isViewedOpen && tree(viewed)}
          </>
        )}
      </div>
    </nav>
  )
}

type RowsProps = { nodes: readonly TreeNode[]; depth: number; context: RowContext }

/**
 * Renders one level and calls itself for the children of open folders. Closed folders' children
 * aren't mounted at all, which keeps large trees cheap.
 */
function TreeNodes({ nodes, depth, context }: RowsProps) {
  return nodes.map((node) => {
    if (node.kind === 'file') return <FileRow key={node.path} node={node} depth={depth} context={context} />
    const isOpen = !context.closedFolders.has(node.path)
    return (
      <div key={node.path}>
        <FoldingRow
          isOpen={isOpen}
          title={node.path}
          depth={depth}
          onPress={() => context.onToggleFolder(node.path)}
        >
          <Folder aria-hidden className="size-4 shrink-0 text-muted" />
          <EntryName name={node.name} />
        </FoldingRow>
        {isOpen && <TreeNodes nodes={node.children} depth={depth + 1} context={context} />}
      </div>
    )
  })
}

const ROW = 'flex min-h-row w-full min-w-0 items-center gap-1.5 rounded-md pe-2'
/**
 * Depth 0 gives 0.5rem, so that top rows don't touch the edge, and each level adds `INDENT_REM`:
 * depth 2 gives 1.5rem.
 */
const indent = (depth: number) => ({ paddingInlineStart: `${0.5 + depth * INDENT_REM}rem` })

/** A file's or folder's name, truncated at its start, because long names often begin alike. */
function EntryName({ name }: { name: string }) {
  // The right-to-left direction moves the ellipsis to the start of the name, and `text-end` puts
  // short names back on the left. The inner `bdi` keeps the name itself left-to-right; without it,
  // punctuation such as a leading dot would move to the other side.
  return (
    <span dir="rtl" className="min-w-0 flex-1 truncate text-end">
      <bdi dir="ltr">{name}</bdi>
    </span>
  )
}

/**
 * The button for anything that folds, used for folders and for the "Viewed" heading. It keeps no
 * state itself, so the caller has to change `isOpen` in `onPress`. The heading passes no depth and
 * is aligned with the top level.
 */
function FoldingRow(props: {
  isOpen: boolean
  title: string
  depth?: number
  onPress: () => void
  children: ReactNode
}) {
  return (
    <button
      type="button"
      title={props.title}
      aria-expanded={props.isOpen}
      style={indent(props.depth ?? 0)}
      className={`${ROW} -outline-offset-2 outline-focus hover:bg-row-hover focus-visible:outline-2`}
      onClick={props.onPress}
    >
      <ChevronRight
        aria-hidden
        className={`size-3.5 shrink-0 text-muted ${props.isOpen ? 'rotate-90' : ''}`}
      />
      {props.children}
    </button>
  )
}

/**
 * Shows one file with two separate controls next to each other: the checkbox changes the viewed
 * mark and the button selects the file. They aren't nested, because a button must not contain
 * other interactive elements.
 */
function FileRow({ node, depth, context }: { node: FileNode; depth: number; context: RowContext }) {
  const { viewStates, viewedDisabled, activePath, onSelect, onToggleViewed } = context
  const { path, name } = node
  const entry = context.entriesByPath.get(path)
  // The tree is built from paths alone, so the entry has to be looked up again. A path without an
  // entry has no row.
  if (!entry) return null
  // Files that the map doesn't know count as unread, as they do when the list is split.
  const state = viewStates?.get(path) ?? 'unread'
  const isActive = path === activePath
  return (
    <div
      style={indent(depth)}
      className={`${ROW} in-data-compact-layout:min-h-10 ${isActive ? 'bg-row-active' : 'hover:bg-row-hover'}`}
    >
      {viewStates && (
        <Checkbox
          isSelected={state === 'viewed'}
          isDisabled={viewedDisabled}
          aria-label={
            state === 'viewed' ? t('{name} is viewed', { name }) : t('Mark {name} as viewed', { name })
          }
          className="in-data-compact-layout:-m-2 in-data-compact-layout:p-2"
          onChange={() => onToggleViewed(path)}
        >
          <Checkbox.Content>
            <Checkbox.Control>
              <Checkbox.Indicator />
            </Checkbox.Control>
          </Checkbox.Content>
        </Checkbox>
      )}
      <button
        type="button"
        title={path}
        aria-current={isActive || undefined}
        className="flex min-h-row min-w-0 flex-1 items-center gap-1.5 rounded-sm text-start outline-focus focus-visible:outline-2"
        onClick={() => onSelect(path)}
      >
        <FileIcon path={path} />
        <EntryName name={name} />
        {state === 'changed' && <ChangedBadge />}
        <FileChangeKindIcon kind={entry.kind} />
        <span className="flex w-14 shrink-0 justify-end">
          <DiffStatChip insertions={entry.file.additions} deletions={entry.file.deletions} />
        </span>
      </button>
    </div>
  )
}
