/*
 * Compares each new state of the panel and app stores with the state before it, and records a
 * signal when something was opened or switched. Updates that change none of the compared values
 * record nothing, nor does closing the settings, the browser or the usage panel.
 */
import { recordFeatureSignal } from '../../frame/telemetry/useFeatureUsageStore.ts'
import { useAppStore } from '../../state/app/store.ts'
import type { PanelState } from '../../state/panels/panelState.ts'
import { usePanelStore } from '../../state/panels/usePanelStore.ts'

/** Records which settings, panels and views the user opens. Returns a function that stops this. */
export function watchFeatureUsage(): () => void {
  const stopPanels = usePanelStore.subscribe((panels, before) => {
    // Comparing sections covers both opening the settings, where the section before is null, and
    // switching between sections.
    const section = shownSettingsSection(panels)
    if (section && section !== shownSettingsSection(before)) recordFeatureSignal(`settings:${section}`)
    if (panels.rightPanelTab !== before.rightPanelTab) recordFeatureSignal(`panel:${panels.rightPanelTab}`)
    if (panels.browserPanelOpen && !before.browserPanelOpen) recordFeatureSignal('panel:browser')
    if (panels.usagePanelOpen && !before.usagePanelOpen) recordFeatureSignal('panel:usage')
  })
  const stopViews = useAppStore.subscribe(({ view }, before) => {
    if (view.kind !== before.view.kind) recordFeatureSignal(`view:${view.kind}`)
  })
  return () => {
    stopPanels()
    stopViews()
  }
}

function shownSettingsSection(panels: PanelState): string | null {
  // Null stands for hidden settings, so opening the same section again counts again.
  return panels.settingsOpen || panels.mobileUtilityPage === 'settings' ? panels.activeSettingsSection : null
}
