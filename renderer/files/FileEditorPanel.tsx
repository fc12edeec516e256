import { useEffect } from 'react'
import { useClosedByBack } from '../frame/controls/closedByBack.ts'
import { t } from '../frame/text/t.ts'
import { isComposingKey } from '../frame/util/isComposing.ts'
import { uncoverMainArea } from '../shell/layout/dismissSidePanel.ts'
import { useFocusWhileVisible } from '../shell/overlays/useFocusWhileVisible.ts'
import { useIsWorkspaceCovered } from '../shell/overlays/useOverlayStack.ts'
import { useAppStore } from '../state/app/store.ts'
import { useFileEditorStore } from '../state/files/useFileEditorStore.ts'
import { FileEditorPane } from './editor/FileEditorPane.tsx'
import { requestEditorClose } from './editor/unsavedChanges.ts'
import { forgetReplacedPanel, makeRoomForFile, returnToPanel } from './makeRoomForFile.ts'

/** The editor over the main area, which leaves the sidebar and panels visible. */
export function FileEditorPanel() {
  const isOpen = useFileEditorStore((state) => state.rootContext !== null && state.overlayMode === 'modal')
  useClosedByBack(isOpen, close)
  // Views that cover the editor, such as the settings, handle Escape themselves. The editor must ignore it
  // then.
  const hasKeys = !useIsWorkspaceCovered() && isOpen
  useEffect(() => {
    if (!hasKeys) return
    window.addEventListener('keydown', closeOnEscape)
    return () => window.removeEventListener('keydown', closeOnEscape)
  }, [hasKeys])
  useEffect(() => {
    if (!isOpen) return
    // If the user opens another view, such as the schedules, close the editor, because it would cover that
    // view. Tabs and unsaved text stay.
    const stopWatching = useAppStore.subscribe(({ view }, before) => {
      if (view.kind !== before.view.kind) useFileEditorStore.getState().setOverlayMode(null)
    })
    return () => {
      stopWatching()
      forgetReplacedPanel()
    }
  }, [isOpen])
  const activePath = useFileEditorStore((state) => state.activePath)
  useEffect(() => {
    if (isOpen && activePath) makeRoomForFile()
  }, [isOpen, activePath])
  return isOpen && <EditorLayer />
}

function EditorLayer() {
  const ref = useFocusWhileVisible(true)
  return (
    <section
      ref={ref}
      tabIndex={-1}
      aria-label={t('Editor')}
      className="absolute inset-0 z-30 bg-content transition-opacity duration-100 outline-none starting:opacity-0"
    >
      <FileEditorPane headerNeedsTrafficLightPad onClose={close} />
    </section>
  )
}

function close(): void {
  void requestEditorClose(() => {
    returnToPanel()
    useFileEditorStore.getState().setOverlayMode(null)
  })
}

function closeOnEscape(event: KeyboardEvent): void {
  const isCovered = document.querySelector(
    '[role="dialog"]:not(.monaco-editor *), [role="alertdialog"]:not([aria-modal="false"]), [role="menu"]',
  )
  if (event.key !== 'Escape' || event.defaultPrevented || isComposingKey(event) || isCovered) return
  event.preventDefault()
  // Escape first closes whatever covers the editor. Only if nothing does, it closes the editor.
  if (!uncoverMainArea()) close()
}
