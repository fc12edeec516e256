/*
 * Renders the kinds of rows that the file tree and its search results consist of. Entry rows turn
 * clicks, keys, menu choices and drags into calls of the shared actions object, and report
 * failures as toasts. Entry and search rows take their highlighting from the same hook, which
 * compares the tree's root with the file editor's. Renaming and creating both use the same name
 * field.
 */
import { ChevronRight } from 'lucide-react'
import { type KeyboardEvent } from 'react'
import type { ProjectTreeEntry } from '../../contracts/records/projects/projectFile.ts'
import { handleActivationKey } from '../../frame/controls/handleActivationKey.ts'
import { ResponsiveContextMenuTrigger } from '../../frame/controls/menu/ResponsiveContextMenuTrigger.tsx'
import { PixelLoader } from '../../frame/controls/PixelLoader.tsx'
import { memo } from '../../frame/text/memo.ts'
import { t } from '../../frame/text/t.ts'
import { showFailure } from '../../frame/toast/showFailure.ts'
import { useFileEditorStore } from '../../state/files/useFileEditorStore.ts'
import {
  useIsProjectTreeDropTarget,
  useProjectTreePathExpanded,
  useProjectTreeStore,
} from '../../state/files/useProjectTreeStore.ts'
import { FileIcon } from '../../frame/fileIcons/FileIcon.tsx'
import { type EntryType, parentPathOf } from './flattenProjectTree.ts'
import type { ProjectTreeActions } from './projectTreeActions.ts'
import { dragSourceProps, dropTargetProps } from './treeDrag.ts'
import { entryMenu } from './treeMenu.tsx'
import { TreeNameInput } from './TreeNameInput.tsx'
import { rootKeyOf } from './useProjectTreeLoader.ts'

/**
 * The height comes from a CSS variable that ProjectTreeView sets from the same number it gives to
 * the virtualizer. If the two differed, the absolutely positioned rows would overlap or leave
 * gaps.
 */
const ROW = 'flex h-(--tree-row) w-full items-center gap-1.5 rounded-md pr-2 text-start text-sm select-none'
/**
 * The data-open and data-selected variants match the attributes that useEditorState returns.
 */
const PRESSABLE = `${ROW} text-foreground/85 ring-focus outline-none ring-inset hover:bg-row-hover focus-visible:ring-2 data-[open=true]:text-foreground data-[selected=true]:bg-row-active data-[selected=true]:text-foreground`
/**
 * Each level adds 14 pixels to a base of 4, so an entry at depth 2 starts at 4 + 2 * 14 = 32
 * pixels.
 */
const indent = (depth: number) => ({ paddingLeft: 4 + depth * 14 })

type EntryProps = { entry: ProjectTreeEntry; actions: ProjectTreeActions }

/**
 * While an entry is being renamed, its name is replaced by a field, and the row can be neither
 * clicked open nor dragged. The field stops its key events, so typing doesn't trigger the row's
 * own keys.
 */
export const ProjectTreeEntryRow = memo(function ProjectTreeEntryRow({
  entry,
  depth,
  isRenaming,
  isTabStop,
  canReveal,
  actions,
}: EntryProps & { depth: number; isRenaming: boolean; isTabStop: boolean; canReveal: boolean }) {
  const { path, name } = entry
  const isFolder = entry.type === 'directory'
  const isExpanded = useProjectTreePathExpanded(path)
  const isDropTarget = useIsProjectTreeDropTarget(path)
  const editorState = useEditorState(path)
  // Both actions return promises. Their failures are caught here, because the event handlers that
  // call this don't wait for a result.
  const activate = () =>
    void (isFolder ? actions.toggleDirectory(path) : actions.selectFile(path)).catch(showFailure)
  function handleKeyDown(event: KeyboardEvent) {
    // Only the arrow that changes something toggles a folder: right opens a closed one and left
    // closes an open one. Enter on a file calls enterFile, unlike a click, which calls selectFile.
    if (isFolder && event.key === (isExpanded ? 'ArrowLeft' : 'ArrowRight')) activate()
    else if (!isFolder && event.key === 'Enter')
      handleActivationKey(event, () => void actions.enterFile(path).catch(showFailure))
    else handleActivationKey(event, activate)
  }
  return (
    <ResponsiveContextMenuTrigger
      label={name}
      items={entryMenu(isFolder, { canReveal, isReadOnly: actions.isReadOnly })}
      onAction={(id) => void actions.run(id, entry).catch(showFailure)}
    >
      <div
        role="treeitem"
        tabIndex={isTabStop ? 0 : -1}
        aria-level={depth + 1}
        aria-expanded={isFolder ? isExpanded : undefined}
        aria-selected={editorState['data-selected']}
        {...editorState}
        {...(!isRenaming && !actions.isReadOnly && dragSourceProps(entry, actions.root))}
        {...(isFolder && dropTargetProps(path, actions.moveEntry))}
        className={`${PRESSABLE} ${isDropTarget ? 'ring-1' : ''}`}
        style={indent(depth)}
        // Don't open an entry while it is being renamed, because its path here is still the old one.
        onClick={isRenaming ? undefined : activate}
        onDoubleClick={() => !isFolder && actions.pinFile?.(path)}
        onKeyDown={handleKeyDown}
      >
        <ChevronRight
          aria-hidden
          className={`size-3.5 shrink-0 text-muted transition-transform ${isExpanded ? 'rotate-90' : ''} ${isFolder && entry.hasChildren ? '' : 'invisible'}`}
        />
        <FileIcon path={name} isFolder={isFolder} />
        {isRenaming ? (
          <TreeNameInput
            initialName={name}
            onCommit={(next) => actions.renameEntry(path, next)}
            onCancel={actions.cancelDraft}
          />
        ) : (
          <span className="truncate">{name}</span>
        )}
      </div>
    </ResponsiveContextMenuTrigger>
  )
})

/**
 * Shows the field for an entry that doesn't exist yet. The empty span is as wide as the arrow of
 * an entry row, so that the icons line up. Leaving the field empty cancels the draft.
 */
export function TreeDraftRow(props: {
  parentPath: string
  type: EntryType
  depth: number
  actions: ProjectTreeActions
}) {
  const { parentPath, type, depth, actions } = props
  return (
    <div role="treeitem" aria-selected={false} className={ROW} style={indent(depth)}>
      <span className="w-3.5 shrink-0" />
      <FileIcon path="" isFolder={type === 'directory'} />
      <TreeNameInput
        onCommit={(name) => actions.createEntry(parentPath, type, name)}
        onCancel={actions.cancelDraft}
      />
    </div>
  )
}

/**
 * The search results also use this row, with their own text and the default depth of 0.
 */
export function TreeLoadingRow({ depth = 0, text = t('Loading…') }: { depth?: number; text?: string }) {
  return (
    <div className={`appears-late text-muted ${ROW}`} style={indent(depth)}>
      <PixelLoader size="xs" />
      {text}
    </div>
  )
}

/**
 * Search results aren't nested, so the parent folder is shown at the end of the row to tell files
 * with the same name apart.
 */
export function ProjectTreeSearchRow({ entry, onOpen }: Pick<EntryProps, 'entry'> & { onOpen: () => void }) {
  return (
    <button
      type="button"
      title={entry.path}
      {...useEditorState(entry.path)}
      className={`pl-2 ${PRESSABLE}`}
      onClick={onOpen}
    >
      <FileIcon path={entry.name} isFolder={entry.type === 'directory'} />
      <span className="max-w-[80%] shrink-0 truncate">{entry.name}</span>
      <span className="ml-auto truncate text-xs text-muted">{parentPathOf(entry.path)}</span>
    </button>
  )
}

/**
 * Returns the data attributes for a path's state in the editor. At most one of them is true: an
 * active tab is selected but not open, a background tab is open but not selected, and a path
 * without a tab is neither.
 */
function useEditorState(path: string) {
  const treeKey = useProjectTreeStore(({ rootKey }) => rootKey)
  // Two roots can contain the same path, such as src/index.ts, so the tabs count only if the
  // editor shows the same root as the tree. Without a root in the editor, nothing is open.
  const isOpen = useFileEditorStore(
    ({ rootContext, tabs }) =>
      rootContext !== null && rootKeyOf(rootContext) === treeKey && tabs.includes(path),
  )
  // Depends on isOpen, so that the active path of another root doesn't select an entry here.
  const isActive = useFileEditorStore(({ activePath }) => isOpen && activePath === path)
  return { 'data-selected': isActive, 'data-open': isOpen && !isActive }
}
