/*
 * Opens the result that the user chose in the palette. Each kind of result takes its own path, but
 * they share the steps: close the palette, leave the current page, close the surfaces that could
 * cover the result, then navigate. The order of these steps differs by kind, because focus and
 * failure matter at different moments. Files can be refused, so they go through a separate
 * function that closes the palette only when the file can be opened.
 */
import { leavePage } from '../../frame/controls/leavePage.ts'
import { showFailure } from '../../frame/toast/showFailure.ts'
import { useFileEditorStore } from '../../state/files/useFileEditorStore.ts'
import { makeFilesRootContext } from '../../state/files/filesRoot.ts'
import { usePanelStore } from '../../state/panels/usePanelStore.ts'
import { navigateToThread } from '../../threads/actions/navigation/navigateToThread.ts'
import { activateFilesRoot } from '../../threads/actions/panels/activateFilesRoot.ts'
import { openProjectFileInEditor } from '../../threads/actions/panels/openProjectFileInEditor.ts'
import { worktreeBranchForPath } from '../../threads/actions/worktrees/worktreeBranchForPath.ts'
import { runCommand } from '../commands/command.ts'
import { uncoverMainArea } from '../layout/dismissSidePanel.ts'
import { openConversationSearchHit } from './openConversationSearchHit.ts'
import type { PaletteResult } from './paletteResults.ts'
import type { PaletteFileScope } from './usePaletteFileScope.ts'
import { readFilePlace } from './useFileSearchResults.ts'
import { usePaletteStore } from './usePaletteStore.ts'

/**
 * The type leaves out 'more' rows, which stand for a whole category and have nothing to open.
 * `query` is the text as typed: messages pass it on with the hit, and files read a line number
 * from it.
 */
export function activatePaletteResult(
  result: Exclude<PaletteResult, { kind: 'more' }>,
  query: string,
  fileScope: PaletteFileScope,
): void {
  // Read once, before anything closes, so that the callbacks of the next frame use this element
  // whatever the store holds by then.
  const { originTarget: target, close } = usePaletteStore.getState()
  switch (result.kind) {
    case 'thread':
      leavePage(() => {
        closeSurfacesForPaletteTarget('thread')
        navigateToThread(result.thread.id)
      })
      return close()
    case 'message':
      close()
      // When the palette closes, it returns the focus to where it was before. If that is a row of the
      // sidebar, remove the focus from it, because Enter would open that row instead of the result.
      requestAnimationFrame(() => {
        if (target instanceof HTMLElement && target.closest('.quorvane-sidebar-aside')) target.blur()
      })
      return leavePage(() => {
        closeSurfacesForPaletteTarget('thread')
        void openConversationSearchHit(result.hit, query)
      })
    case 'command':
    case 'action':
      close()
      // Run the command once the dialog has closed. Until then, the dialog takes back any focus that a
      // command sets.
      return void requestAnimationFrame(() => runCommand(result.command, undefined, { target }))
    case 'setting':
      close()
      return leavePage(() => {
        closeSurfacesForPaletteTarget('setting')
        usePanelStore.getState().openSettingsSection(result.section, result.anchor)
      })
    case 'file':
      return openFile(result.entry.path, readFilePlace(query).line, fileScope)
    default:
      // Fails to compile if a kind is added to `PaletteResult` without a case here.
      result satisfies never
  }
}

/**
 * Both early returns come before `close()`, so the palette stays open with its query if there is
 * no project or if its files root can't be activated.
 */
function openFile(
  path: string,
  line: number | undefined,
  { project, worktreePath, worktreeBranch }: PaletteFileScope,
): void {
  if (!project) return
  // A branch that is already known wins. Otherwise, it is looked up by the path of the worktree,
  // and without a worktree there is no lookup at all.
  const branch = worktreeBranch ?? (worktreePath && worktreeBranchForPath(project.id, worktreePath))
  if (!activateFilesRoot(makeFilesRootContext(project, worktreePath, branch))) return
  usePaletteStore.getState().close()
  leavePage(() => {
    closeSurfacesForPaletteTarget('file')
    // The palette is already closed when this promise settles, so a failure is reported through
    // `showFailure` instead of in the palette.
    openProjectFileInEditor(project, worktreePath, branch, path, line).catch(showFailure)
  })
}

/** Closes everything that would cover the opened result. */
function closeSurfacesForPaletteTarget(kind: 'thread' | 'setting' | 'file'): void {
  const panels = usePanelStore.getState()
  panels.closeSettings()
  panels.closeProjectSettings()
  panels.closeMobileUtilityPage()
  panels.setGitOverlayOpen(false)
  panels.setBrowserOverlayOpen(false)
  panels.closePullRequestsOverlay()
  panels.setGitHubActionsContext(null)
  if (kind === 'thread') uncoverMainArea()
  // A file is about to open in the editor, so the overlay mode of the editor is reset only for the
  // other kinds.
  if (kind !== 'file') useFileEditorStore.getState().setOverlayMode(null)
}
