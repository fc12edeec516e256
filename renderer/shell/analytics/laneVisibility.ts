import { useFileEditorStore } from '../../state/files/useFileEditorStore.ts'
import { usePanelStore } from '../../state/panels/usePanelStore.ts'
import { isPullRequestsOverlayOpen } from '../../state/panels/overlays.ts'

/** The part of the window in which something is shown. This decides what can cover it. */
export type SurfaceLane = 'app' | 'panel' | 'overlay' | 'settings' | 'project_settings' | 'window'

export function isLaneVisible(lane: SurfaceLane): boolean {
  if (document.hidden) return false
  if (lane === 'overlay') return true
  const panels = usePanelStore.getState()
  const isCovered =
    panels.gitOverlayOpen ||
    isPullRequestsOverlayOpen(panels) ||
    (panels.browserOverlayOpen && panels.browserOverlayMaximized) ||
    useFileEditorStore.getState().overlayMode === 'fullscreen'
  if (isCovered) return false
  const [hasSettings, hasProjectSettings] = [panels.settingsOpen, panels.projectSettingsId !== null]
  if (lane === 'settings') return hasSettings && !hasProjectSettings
  if (lane === 'project_settings') return !hasSettings && hasProjectSettings
  return !hasSettings && !hasProjectSettings
}

/**
 * Calls `onAnswer` with whether this part of the window is visible: once immediately, and again whenever
 * another screen may have covered or uncovered it.
 */
export function subscribeLaneVisibility(
  lane: SurfaceLane,
  onAnswer: (isVisible: boolean) => void,
): () => void {
  const tell = () => onAnswer(isLaneVisible(lane))
  const stopPanels = usePanelStore.subscribe(tell)
  const stopEditor = useFileEditorStore.subscribe(tell)
  document.addEventListener('visibilitychange', tell)
  tell()
  return () => {
    stopPanels()
    stopEditor()
    document.removeEventListener('visibilitychange', tell)
  }
}
