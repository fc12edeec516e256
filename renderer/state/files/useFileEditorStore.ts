/*
 * Holds the session of the file editor and the actions that change it. Simple actions pass the
 * current session to a function that returns the changed fields. Opening, saving and refreshing
 * wait for the host, so they get access to the store itself and can check the state again after an
 * answer. Replacing the root empties the session, whereas following a moved project keeps the open
 * files and their edits.
 */
import { create } from 'zustand'
import { projectLocationsEqual } from '../../contracts/records/projects/location.ts'
import type { Project } from '../../contracts/records/projects/project.ts'
import type { ProjectFile } from '../../contracts/records/projects/projectFile.ts'
import { quiet } from '../app/quiet.ts'
import {
  closeTabs,
  cycleTab,
  discardChanges,
  editBuffer,
  type EditorOverlayMode,
  type EditorSession,
  emptySession,
  isWithin,
  moveSession,
  moveTab,
  renameOpenPaths,
  toggleMarkdownPreview,
} from './editorSession.ts'
import { type FilesRootContext, isSameFilesRoot, makeFilesRootContext } from './filesRoot.ts'
import { makeReveal, openEditorFile, type OpenFileOptions } from './openEditorFile.ts'
import { refreshEditorFiles } from './refreshEditorFiles.ts'
import { saveEditorFile, type SaveOptions } from './saveEditorFile.ts'

/**
 * Actions that return a promise depend on the host. The others change the state before they
 * return, though some also start a refresh in the background.
 */
type EditorActions = {
  /** Changing the root discards all tabs and unsaved text: ask the user first. */
  setRootContext: (root: FilesRootContext | null) => void
  clearSession: () => void
  /** If the project's folder has moved, switches all open files to the new location. */
  followProject: (project: Project) => void
  /**
   * Rejects if the file is missing. If a later request for the same file overtakes this one, the
   * promise still resolves with the content that this request read.
   */
  openFile: (
    path: string,
    mode?: EditorOverlayMode | null,
    isPreview?: boolean,
    options?: OpenFileOptions,
  ) => Promise<ProjectFile>
  /**
   * Resolves without writing if the file has no changes, is loading or is already being saved.
   */
  saveFile: (path: string, options?: SaveOptions) => Promise<void>
  /**
   * Files that can't be read stay as they are and don't make the promise reject.
   */
  refreshOpenBuffers: () => Promise<void>
  /** Focuses the file's text, now or once it is shown. */
  focusFile: (path: string) => void
  /**
   * Clears the pending reveal once it is done. A token from an earlier reveal has no effect, so a
   * newer request isn't lost.
   */
  consumeReveal: (token: number) => void
  /**
   * Call when the user clicks or types something while a file opens. The editor then scrolls to the requested
   * line, but doesn't take the focus.
   */
  revealAside: (token: number) => void
  pinTab: (path: string) => void
  setOverlayMode: (mode: EditorOverlayMode | null) => void
  setActivePath: (path: string | null) => void
  toggleMarkdownPreview: () => void
  cycleTab: (direction: 'next' | 'previous') => void
  updateBuffer: (path: string, content: string) => void
  discardFileChanges: (path: string) => void
  closeTab: (path: string) => void
  reorderTabs: (from: number, to: number) => void
  renamePath: (oldPath: string, newPath: string) => void
  removePath: (path: string) => void
  bumpRefreshToken: () => void
}

/** The files open in this window's editor. */
export const useFileEditorStore = create<EditorSession & EditorActions>()(
  quiet((set, get) => {
    // Gives the helpers both functions, because state read before a host call may be outdated when
    // the answer arrives.
    const store = { set, get }
    return {
      ...emptySession(null, 0),

      setRootContext: (root) =>
        set((session) => {
          // Add the host's id before comparing, because the stored root already contains it.
          const next = root && withOwningHost(root)
          return isSameFilesRoot(session.rootContext, next)
            ? {}
            : emptySession(next, session.refreshToken + 1)
        }),
      followProject(project) {
        const { rootContext: root } = get()
        // Also returns when no root is set, since `undefined` never equals a project's id.
        if (root?.projectId !== project.id) return
        const next = withOwningHost(makeFilesRootContext(project, root.worktreePath, root.rootLabel))
        if (projectLocationsEqual(next.projectLocation, root.projectLocation)) return
        // Move the session before refreshing, because the refresh takes the folder to read from
        // the store. Reads still pending for the old root are then dropped.
        set((session) => moveSession(session, next))
        void refreshEditorFiles(store)
      },
      // Counts on from the old token instead of starting at 0, so that the value differs from the
      // one before.
      clearSession: () => set((session) => emptySession(null, session.refreshToken + 1)),
      openFile: (path, mode = 'modal', isPreview = false, options = {}) =>
        openEditorFile(store, path, mode, isPreview, options),
      saveFile: (path, options) => saveEditorFile(store, path, options),
      refreshOpenBuffers: () => refreshEditorFiles(store),

      focusFile: (path) => set({ pendingReveal: makeReveal(path) }),
      consumeReveal: (token) =>
        set(({ pendingReveal }) => (pendingReveal?.token === token ? { pendingReveal: null } : {})),
      revealAside: (token) =>
        set(({ pendingReveal: reveal }) => {
          if (reveal?.token !== token) return {}
          // A reveal without a line would only take the focus, so nothing of it remains. One with
          // a line is kept and marked.
          return { pendingReveal: reveal.lineNumber === undefined ? null : { ...reveal, isAside: true } }
        }),
      pinTab: (path) => set(({ previewTab }) => (previewTab === path ? { previewTab: null } : {})),
      setOverlayMode: (overlayMode) => set({ overlayMode }),
      // Shows the tab at once with the text it has, then reloads that file in the background
      // unless it has unsaved changes.
      setActivePath: (activePath) => {
        set({ activePath })
        if (activePath !== null) void refreshEditorFiles(store, activePath)
      },
      toggleMarkdownPreview: () => set(toggleMarkdownPreview),
      cycleTab: (direction) => set((session) => cycleTab(session, direction)),
      updateBuffer: (path, content) => set((session) => editBuffer(session, path, content)),
      discardFileChanges: (path) => set((session) => discardChanges(session, path)),
      // A path without a tab leaves the state as it is.
      closeTab: (path) =>
        set((session) => (session.tabs.includes(path) ? closeTabs(session, (tab) => tab === path) : {})),
      reorderTabs: (from, to) => set((session) => moveTab(session, from, to)),
      // Works for folders too: renaming `src` to `lib` turns an open `src/a.ts` into `lib/a.ts`.
      renamePath: (oldPath, newPath) => set((session) => renameOpenPaths(session, oldPath, newPath)),
      // Closes the tabs of a removed file or folder. The token goes up even if none of them was
      // open.
      removePath: (path) =>
        set((session) => ({
          ...closeTabs(session, (tab) => isWithin(path, tab)),
          refreshToken: session.refreshToken + 1,
        })),
      bumpRefreshToken: () => set(({ refreshToken }) => ({ refreshToken: refreshToken + 1 })),
    }
  }),
)

/**
 * Adds the id of the paired host to the location, because host calls are sent to the host that the location
 * names.
 */
function withOwningHost(root: FilesRootContext): FilesRootContext {
  // Copies the root and its location instead of changing the caller's objects. A root without a
  // paired host is returned as it is.
  const { remoteServerId, projectLocation } = root
  return remoteServerId ? { ...root, projectLocation: { ...projectLocation, remoteServerId } } : root
}
