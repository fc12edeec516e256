import { isMarkdownPath, isSvgPath } from '../../frame/util/paths.ts'
import type { FileEditorBuffer } from './fileEditorBuffer.ts'
import type { FilesRootContext } from './filesRoot.ts'

export type EditorOverlayMode = 'modal' | 'fullscreen'

/** The window's one editor session. Selecting another root folder ends the session and discards its state. */
export type EditorSession = {
  /**
   * The folder that the editor works in. Each session has its own object, so that late results of an earlier
   * session can be recognised by identity.
   */
  rootContext: FilesRootContext | null
  /** How the editor covers the window. Null while it is closed. */
  overlayMode: EditorOverlayMode | null
  tabs: string[]
  activePath: string | null
  /** The tab that shows a file as a preview. The next preview replaces this tab. */
  previewTab: string | null
  /** The tab that shows its file rendered instead of as source. */
  markdownPreviewPath: string | null
  buffers: Record<string, FileEditorBuffer>
  /** Incremented to make views read their listings and files again. */
  refreshToken: number
  /**
   * The file whose text gets the focus once it is shown, and the line to scroll to. If `isAside` is set, the
   * editor only scrolls, because the user is busy elsewhere, for example in the file tree.
   */
  pendingReveal: { path: string; lineNumber?: number; token: number; isAside?: true } | null
}

type Patch = Partial<EditorSession>

export function emptySession(rootContext: FilesRootContext | null, refreshToken: number): EditorSession {
  return {
    rootContext,
    overlayMode: null,
    tabs: [],
    activePath: null,
    previewTab: null,
    markdownPreviewPath: null,
    buffers: {},
    refreshToken,
    pendingReveal: null,
  }
}

/**
 * Moves the session to the new location of its folder, with all open files and unsaved text. Loads and saves
 * that were in progress at the old location are ignored.
 */
export function moveSession(session: EditorSession, rootContext: FilesRootContext): Patch {
  const isLoading = (path: string) => bufferAt(session.buffers, path)?.isLoading === true
  const { buffers = {}, ...patch } = closeTabs(session, isLoading)
  const settled = Object.entries(buffers).map(([path, { saveId: _saveId, ...buffer }]) => [path, buffer])
  return {
    ...patch,
    rootContext,
    buffers: Object.fromEntries(settled),
    refreshToken: session.refreshToken + 1,
  }
}

/** Looks up a buffer by path. Checks `hasOwn`, because a file may be called `constructor` or `toString`. */
export function bufferAt(buffers: EditorSession['buffers'], path: string): FileEditorBuffer | undefined {
  return Object.hasOwn(buffers, path) ? buffers[path] : undefined
}

/** Opens a tab for the file. A permanent tab is added at the end, and a preview replaces the last preview. */
export function placeTab(
  { tabs, previewTab, buffers }: EditorSession,
  path: string,
  isPreview: boolean,
): Pick<EditorSession, 'tabs' | 'previewTab' | 'buffers'> {
  const isOpen = tabs.includes(path)
  const withTab = isOpen ? tabs : [...tabs, path]
  if (!isPreview) return { tabs: withTab, previewTab: previewTab === path ? null : previewTab, buffers }
  if (isOpen && previewTab !== path) return { tabs, previewTab, buffers }
  if (previewTab === null || previewTab === path) return { tabs: withTab, previewTab: path, buffers }
  const { [previewTab]: _replaced, ...rest } = buffers
  return { tabs: tabs.map((tab) => (tab === previewTab ? path : tab)), previewTab: path, buffers: rest }
}

export function closeTabs(session: EditorSession, isClosing: (path: string) => boolean): Patch {
  const { activePath, previewTab, markdownPreviewPath, overlayMode, pendingReveal } = session
  const tabs = session.tabs.filter((path) => !isClosing(path))
  const buffers = Object.entries(session.buffers).filter(([path]) => !isClosing(path))
  const kept = (path: string | null) => (path !== null && isClosing(path) ? null : path)
  return {
    tabs,
    buffers: Object.fromEntries(buffers),
    activePath: kept(activePath) ?? (activePath === null ? null : (tabs.at(-1) ?? null)),
    previewTab: kept(previewTab),
    markdownPreviewPath: kept(markdownPreviewPath),
    pendingReveal: pendingReveal && isClosing(pendingReveal.path) ? null : pendingReveal,
    overlayMode: tabs.length === 0 && overlayMode !== 'fullscreen' ? null : overlayMode,
  }
}

/** Whether a path is the folder itself or inside it. */
export function isWithin(folder: string, path: string): boolean {
  return path === folder || path.startsWith(`${folder}/`)
}

/** Updates the paths of open files after a file or folder was renamed. */
export function renameOpenPaths(session: EditorSession, oldPath: string, newPath: string): Patch {
  const renamed = (path: string) => (isWithin(oldPath, path) ? newPath + path.slice(oldPath.length) : path)
  const renamedOrNone = (path: string | null) => (path === null ? null : renamed(path))
  const buffers = Object.entries(session.buffers).map(([path, buffer]) => {
    const next = renamed(path)
    return [next, next === path ? buffer : { ...buffer, path: next }] as const
  })
  const { pendingReveal } = session
  return {
    buffers: Object.fromEntries(buffers),
    tabs: session.tabs.map(renamed),
    activePath: renamedOrNone(session.activePath),
    previewTab: renamedOrNone(session.previewTab),
    markdownPreviewPath: renamedOrNone(session.markdownPreviewPath),
    pendingReveal: pendingReveal && { ...pendingReveal, path: renamed(pendingReveal.path) },
    refreshToken: session.refreshToken + 1,
  }
}

export function cycleTab({ tabs, activePath }: EditorSession, direction: 'next' | 'previous'): Patch {
  if (tabs.length < 2) return {}
  const active = activePath === null ? -1 : tabs.indexOf(activePath)
  const step = direction === 'next' ? active + 1 : Math.max(active, 0) - 1
  return { activePath: tabs.at(step % tabs.length) ?? null }
}

export function moveTab({ tabs }: EditorSession, from: number, to: number): Patch {
  const moved = tabs[from]
  if (moved === undefined || tabs[to] === undefined || from === to) return {}
  return { tabs: tabs.toSpliced(from, 1).toSpliced(to, 0, moved) }
}

export function toggleMarkdownPreview({ activePath, markdownPreviewPath }: EditorSession): Patch {
  if (activePath === null || (!isMarkdownPath(activePath) && !isSvgPath(activePath))) return {}
  return { markdownPreviewPath: markdownPreviewPath === activePath ? null : activePath }
}

export function editBuffer(session: EditorSession, path: string, content: string): Patch {
  const buffer = bufferAt(session.buffers, path)
  if (buffer?.status !== 'ready' || buffer.isLoading || buffer.content === content) return {}
  const edited = { ...buffer, content, isDirty: content !== buffer.savedContent }
  return {
    buffers: { ...session.buffers, [path]: edited },
    ...(session.previewTab === path && { previewTab: null }),
  }
}

export function discardChanges({ buffers }: EditorSession, path: string): Patch {
  const buffer = bufferAt(buffers, path)
  if (buffer?.status !== 'ready' || !buffer.isDirty) return {}
  return { buffers: { ...buffers, [path]: { ...buffer, content: buffer.savedContent, isDirty: false } } }
}
