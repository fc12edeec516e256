import { usePaletteStore } from '../../shell/palette/usePaletteStore.ts'
import { useFileEditorStore } from '../files/useFileEditorStore.ts'
import type { PanelState } from './panelState.ts'
import { usePanelStore } from './usePanelStore.ts'

export function isPullRequestsOverlayOpen(
  state: Pick<PanelState, 'pullRequestsOverlayOpen' | 'prReviewContext'>,
): boolean {
  return state.pullRequestsOverlayOpen || state.prReviewContext !== null
}

/** Whether something covers the panes, so that anything opened now must appear on top of it. */
export function isAnyOverlayOpen(): boolean {
  const panels = usePanelStore.getState()
  return (
    panels.settingsOpen ||
    panels.projectSettingsId !== null ||
    panels.gitOverlayOpen ||
    isPullRequestsOverlayOpen(panels) ||
    panels.githubActionsContext !== null ||
    usePaletteStore.getState().isOpen ||
    useFileEditorStore.getState().overlayMode !== null
  )
}
