import { useEffect, useRef } from 'react'
import { MAC_TRAFFIC_LIGHT_PAD_CLASS, titleBarHeight } from '../../shell/chrome/titleBar.ts'
import { isWorkspaceCovered } from '../../shell/overlays/useOverlayStack.ts'
import { useFileEditorStore } from '../../state/files/useFileEditorStore.ts'
import { FileEditorBody } from './FileEditorBody.tsx'
import { FileEditorTabs } from './FileEditorTabs.tsx'
import {
  FileEditorMobileControls,
  FileEditorToolbar,
  type FileEditorToolbarProps,
} from './FileEditorToolbar.tsx'
import { saveOpenFile } from './saveOpenFile.ts'
import { closeEditorTab, guardUnsavedChanges } from './unsavedChanges.ts'
import { commandLetter } from '../../contracts/helpers/commandLetter.ts'

export type FileEditorPaneProps = FileEditorToolbarProps & {
  /** Whether to show the controls of a phone instead of the tabs. */
  mobileControls?: boolean
  headerNeedsTrafficLightPad?: boolean
}

/** Shows the open files. Their tabs and texts are in the file editor's store. */
export function FileEditorPane({
  mobileControls,
  headerNeedsTrafficLightPad,
  ...toolbar
}: FileEditorPaneProps) {
  const root = useFileEditorStore((state) => state.rootContext)
  const hasTabs = useFileEditorStore((state) => state.tabs.length > 0)
  const pane = useRef<HTMLDivElement>(null)
  useEffect(() => {
    guardUnsavedChanges()
    const handleKey = (event: KeyboardEvent) => handleWindowKey(event, pane.current)
    window.addEventListener('keydown', handleKey)
    // Reload the open files when the window gets the focus, because not every change of a file is reported.
    const refresh = () => void useFileEditorStore.getState().refreshOpenBuffers()
    refresh()
    window.addEventListener('focus', refresh)
    return () => {
      window.removeEventListener('keydown', handleKey)
      window.removeEventListener('focus', refresh)
    }
  }, [])
  if (!root) return null
  return (
    <div ref={pane} className="flex size-full min-h-0 flex-col">
      {mobileControls && <FileEditorMobileControls />}
      {!mobileControls && hasTabs && (
        <div
          className={`flex shrink-0 items-center gap-2 border-b border-border px-2 ${headerNeedsTrafficLightPad ? MAC_TRAFFIC_LIGHT_PAD_CLASS : ''}`}
          style={{ height: titleBarHeight() }}
        >
          <FileEditorTabs />
          <FileEditorToolbar {...toolbar} />
        </div>
      )}
      <FileEditorBody root={root} />
    </div>
  )
}

/** Handles shortcuts that neither a keybinding nor the code editor has handled. */
function handleWindowKey(event: KeyboardEvent, pane: Element | null): void {
  const { activePath, overlayMode } = useFileEditorStore.getState()
  if (event.defaultPrevented || !activePath || !(event.ctrlKey || event.metaKey) || event.altKey) return
  const letter = event.shiftKey ? undefined : commandLetter(event)
  if (letter !== 'w' && letter !== 's') return
  event.preventDefault()
  if (letter === 's') return saveOpenFile()
  // Ctrl+W must not close a tab that is hidden behind another view, such as the settings. A full-screen
  // editor itself covers the workspace, so check whether anything covers the editor instead.
  const isCovered =
    overlayMode === 'fullscreen' ? Boolean(pane?.closest('[data-covered]')) : isWorkspaceCovered()
  if (!isCovered) void closeEditorTab(activePath)
}
