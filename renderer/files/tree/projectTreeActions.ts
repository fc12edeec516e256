/*
 * Turns what the user does in a file tree into host calls, and then brings the tree store, the
 * open editor and the draft row in line with the result. The host is called first in each change,
 * so a refusal skips the steps after it. After a change, listings that are still on their way are
 * dropped and the tree is reloaded, through the refresh token or, for a deletion, by loading the
 * parent folder directly. Buffers are reached through a lookup that yields nothing while the
 * editor has another root open.
 */
import type { ProjectTreeEntry } from '../../contracts/records/projects/projectFile.ts'
import { askToConfirm } from '../../frame/controls/askToConfirm.ts'
import { t } from '../../frame/text/t.ts'
import { offerUndo } from '../../frame/toast/offerUndo.ts'
import { copyText } from '../../frame/util/copyText.ts'
import { pathBasename } from '../../frame/util/paths.ts'
import { callHost } from '../../runtime/bridge.ts'
import { joinLocationPath } from '../../state/files/editorPaths.ts'
import { type FilesRootContext, isSameFilesRoot } from '../../state/files/filesRoot.ts'
import { useFileEditorStore } from '../../state/files/useFileEditorStore.ts'
import { useProjectTreeStore } from '../../state/files/useProjectTreeStore.ts'
import { confirmDiscardingFile } from '../editor/unsavedChanges.ts'
import { childPathOf, type EntryType, listingOf, parentPathOf, type TreeDraft } from './flattenProjectTree.ts'
import { isNotFoundError } from './isNotFoundError.ts'
import { treeLoaderOf } from './useProjectTreeLoader.ts'

export type TreeView = {
  isReadOnly: boolean
  root: FilesRootContext
  onSelectFile: (path: string) => void
  /**
   * If undefined, a newly created file is opened but not pinned.
   */
  onPinFile: ((path: string) => void) | undefined
  /**
   * Undefined removes the draft row, which ends the typing of a name.
   */
  setDraft: (draft: TreeDraft | undefined) => void
}

export type ProjectTreeActions = ReturnType<typeof projectTreeActions>
/** An entry of the file tree. The root folder has an empty path. */
export type TreeTarget = Pick<ProjectTreeEntry, 'path' | 'type'>

/**
 * The actions that the user can run in a file tree. If the host refuses an action, its promise rejects, and
 * the tree and the typed name stay as they were.
 */
export function projectTreeActions({ root, isReadOnly, onSelectFile, onPinFile, setDraft }: TreeView) {
  const { projectLocation } = root
  const tree = useProjectTreeStore.getState
  /**
   * Returns the state of the file editor. Undefined if it has another folder open, where the same paths refer
   * to other files.
   */
  const editor = () => {
    const state = useFileEditorStore.getState()
    return isSameFilesRoot(state.rootContext, root) ? state : undefined
  }
  // The hook in `useProjectTreeLoader.ts` subscribes to this token, so raising it makes the tree's
  // loader update.
  const reloadAll = () => useFileEditorStore.getState().bumpRefreshToken()
  // Does nothing once the tree store holds another root, because `treeLoaderOf` then returns
  // undefined.
  const reload = async (paths: string[]) => treeLoaderOf(root)?.load(paths)
  // Must follow a change on the host, so that a listing requested before it can't bring back the
  // old entries.
  const dropOlderListings = () => treeLoaderOf(root)?.invalidatePendingLoads()
  // A loaded folder without entries has the listing `[]`, which is truthy, so it counts as known.
  const isUnknown = (path: string) => !listingOf(tree(), path) && tree().loadingPaths[path] !== true

  async function toggleDirectory(path: string) {
    const opens = tree().expandedPaths[path] !== true
    tree().setExpanded(path, opens)
    // Reload the folder even if it was loaded before, because changes in folders ignored by git aren't
    // reported.
    if (opens && tree().loadingPaths[path] !== true) await reload([path])
  }

  async function selectFile(path: string) {
    const activePath = editor()?.activePath
    // Choosing the active file again asks nothing. If the user declines, the selection stays where
    // it is.
    if (activePath && activePath !== path && !(await confirmDiscardingFile(activePath))) return
    onSelectFile(path)
  }

  /** Opens a file, and moves the focus to its text. */
  async function enterFile(path: string) {
    await selectFile(path)
    // The user may have declined to leave the previous file, so the focus moves only if this path
    // became the active one.
    if (editor()?.activePath === path) editor()?.focusFile(path)
  }

  async function startCreating(parentPath: string, type: EntryType) {
    // The folder has to be expanded, because `flattenProjectTree` adds the draft row only when it
    // walks into the parent folder.
    tree().setExpanded(parentPath, true)
    setDraft({ mode: 'create', type, parentPath })
    if (parentPath) await reload([parentPath])
  }

  async function createEntry(parentPath: string, type: EntryType, name: string) {
    const path = childPathOf(parentPath, name)
    await callHost('createProjectEntry', { projectLocation, path, type })
    // Comes before the reload, so that it can't hit the requests that the reload starts.
    dropOlderListings()
    reloadAll()
    setDraft(undefined)
    if (type === 'directory') return
    await enterFile(path)
    onPinFile?.(path)
  }

  async function renameEntry(path: string, nextName: string) {
    await callHost('renameProjectEntry', { projectLocation, path, nextName })
    // Renaming `src/a.ts` to `b.ts` makes the editor follow to `src/b.ts`, because only the last
    // part of the path changes.
    followMove(path, childPathOf(parentPathOf(path), nextName))
    setDraft(undefined)
  }

  async function moveEntry(path: string, nextParentPath: string) {
    // Do nothing if the entry was dropped onto itself, or into the folder that already contains it.
    if (nextParentPath === path || nextParentPath === parentPathOf(path)) return
    // Moving `src/a.ts` to the root folder gives `a.ts`. Undo calls `moveTo('a.ts', 'src/a.ts')`,
    // which derives the folder `src` from the old path.
    const moved = childPathOf(nextParentPath, pathBasename(path))
    await moveTo(path, moved)
    offerUndo(t('Moved to {folder}.', { folder: nextParentPath || root.rootLabel }), () =>
      moveTo(moved, path),
    )
  }

  async function moveTo(from: string, to: string) {
    // The host receives only the new parent folder, so `from` and `to` must end in the same name.
    await callHost('moveProjectEntry', { projectLocation, path: from, nextParentPath: parentPathOf(to) })
    followMove(from, to)
  }

  function followMove(from: string, to: string) {
    dropOlderListings()
    // Runs before the token is raised, so that its subscribers already find the new path in the
    // editor.
    editor()?.renamePath(from, to)
    reloadAll()
  }

  async function deleteEntry({ path, type }: TreeTarget) {
    const body = t(
      type === 'directory'
        ? 'The folder and everything in it will be permanently deleted.'
        : 'The file will be permanently deleted.',
    )
    if (!(await askToConfirm({ title: t('Delete {path}?', { path }), body, confirmLabel: t('Delete') })))
      return
    await callHost('deleteProjectEntry', { projectLocation, path }).catch((error: unknown) => {
      // An entry that is already gone counts as deleted, so the cleanup below still runs. Any
      // other error rejects.
      if (!isNotFoundError(error)) throw error
    })
    dropOlderListings()
    editor()?.removePath(path)
    // Otherwise, the entries of the deleted folder would stay in the store under its path.
    if (type === 'directory') tree().setDirectoryEntries({ [path]: [] })
    await reload([parentPathOf(path)])
  }

  async function openSearchResult({ path, type }: TreeTarget) {
    const segments = path.split('/')
    // For `src/lib/a.ts`, the depths 0, 1 and 2 give the root folder, `src` and `src/lib`. The
    // path itself isn't included.
    const ancestors = segments.map((_, depth) => segments.slice(0, depth).join('/'))
    const ownListing = type === 'directory' ? [path] : []
    tree().expandMany([...ancestors, ...ownListing])
    tree().setWantedPath(path)
    // Only ancestors that are neither loaded nor loading are requested, but a found folder is
    // always listed afresh. A file opens without waiting for the listings.
    await Promise.all([
      reload([...ancestors.filter(isUnknown), ...ownListing]),
      type !== 'directory' && enterFile(path),
    ])
  }

  /** The actions of the context menu, keyed by the ids in `treeMenu.tsx`. */
  const commands: Record<string, (target: TreeTarget) => Promise<unknown>> = {
    reveal: ({ path }) => callHost('revealProjectEntry', { projectLocation, path }),
    'new-file': ({ path }) => startCreating(path, 'file'),
    'new-folder': ({ path }) => startCreating(path, 'directory'),
    'copy-path': ({ path }) => copyText(joinLocationPath(projectLocation, path)),
    'copy-relative-path': ({ path }) => copyText(path),
    // Only shows the name field. The host is called later, by `renameEntry`.
    rename: async ({ path }) => setDraft({ mode: 'rename', path }),
    delete: deleteEntry,
    async 'collapse-all'() {
      tree().collapseAll()
      // Drops the listings of all folders and loads only the root again. A folder opened later is
      // loaded by `toggleDirectory`.
      tree().clearDirectoryEntries()
      await reload([''])
    },
    async refresh() {
      // The editor is looked up after this wait, so its buffers are left alone if it has changed
      // to another root by then.
      await treeLoaderOf(root)?.refresh()
      await editor()?.refreshOpenBuffers()
    },
  }
  // Without a target, the command applies to the root folder. An id without a command does
  // nothing.
  const run = async (id: string, target: TreeTarget = { path: '', type: 'directory' }) =>
    commands[id]?.(target)
  const cancelDraft = () => setDraft(undefined)

  return {
    root,
    isReadOnly,
    toggleDirectory,
    selectFile,
    enterFile,
    pinFile: onPinFile,
    createEntry,
    renameEntry,
    moveEntry,
    openSearchResult,
    cancelDraft,
    run,
  }
}
