/*
 * Takes a snapshot of the focus, the open file, the command target and the view, as the flat
 * values that `when` clauses are evaluated against. The focus values come from searching upwards
 * from one element, and the others are read from the stores with `getState`. Nothing here
 * subscribes to changes, so a context is only valid for the moment it was built.
 */
import { isInCodeEditor, isInTerminal, resolveFocusTarget } from './focusTargets.ts'
import { isMarkdownPath } from '../../frame/util/paths.ts'
import { useAppStore } from '../../state/app/store.ts'
import { useFileEditorStore } from '../../state/files/useFileEditorStore.ts'
import { usePaletteStore } from '../palette/usePaletteStore.ts'
import { resolveCommandTarget } from './resolveCommandTarget.ts'
import { useShellTabStore } from '../../terminal/shell/useShellTabStore.ts'

export type WhenClauseContext = ReturnType<typeof buildWhenClauseContext>

/** The variables that a `when` clause may use. Never rename one, because users' key bindings use them. */
export function buildWhenClauseContext(target?: unknown) {
  const element = resolveFocusTarget(target)
  // `closest` also matches the element itself. Without an element, the result is false.
  const isIn = (selector: string) => Boolean(element?.closest(selector))
  const { activePath, rootContext, overlayMode } = useFileEditorStore.getState()
  const { project, thread, draftProjectId, worktreePath } = resolveCommandTarget()
  const view = useAppStore.getState().view.kind
  // Without a thread, `terminalThread` is true and `guiThread` is false, because a missing
  // presentation mode counts as 'terminal'. Clauses that need a thread must also ask for
  // `hasThread`.
  return {
    paletteOpen: usePaletteStore.getState().isOpen,
    inputFocus: isTextInputElement(element),
    editorFocus: isInCodeEditor(element),
    markdownActive: Boolean(activePath && isMarkdownPath(activePath)),
    editorSurfaceOpen: Boolean(rootContext && overlayMode),
    composerFocus: isIn('[data-quorvane-composer], .quorvane-composer-shell'),
    editorOpen: Boolean(activePath || rootContext),
    terminalFocus: isInTerminal(element),
    terminalOpen: useShellTabStore.getState().isOpen,
    panelFocus: isIn('[data-quorvane-panel], [data-overlay-surface]'),
    sidebarFocus: isIn('.quorvane-sidebar-aside'),
    browserFocus: isIn('[data-quorvane-browser]'),
    hasProject: project !== undefined,
    hasThread: thread !== undefined,
    view,
    homeView: view === 'home',
    draftView: view === 'draft' || draftProjectId !== null,
    threadView: view === 'thread',
    guiThread: thread?.presentationMode === 'gui',
    terminalThread: (thread?.presentationMode ?? 'terminal') === 'terminal',
    worktree: Boolean(worktreePath),
  }
}

/**
 * `isContentEditable` belongs to HTMLElement, so other elements, such as SVG ones, are ruled out
 * first.
 */
function isTextInputElement(element: Element | null): boolean {
  return (
    element instanceof HTMLElement &&
    (element.isContentEditable || element.matches('input, textarea, [role=textbox]'))
  )
}
