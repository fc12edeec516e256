import { useEffect, useState } from 'react'
import { useShallow } from 'zustand/shallow'
import { useCompactLayout } from '../../runtime/values/viewport.ts'
import { usePanelStore } from '../../state/panels/usePanelStore.ts'
import { useSettingsMachineSelectionStore } from '../agents/machines/useSettingsMachines.ts'
import { isInAgentsTree } from '../sections.ts'
import { applyRequest, type SettingsRequest, startNavigation } from './settingsNavigation.ts'

/**
 * Returns which page the settings show, and a function to change that. Other parts of the app request a page
 * through the panel store. Each request is applied once.
 */
export function useSettingsNavigation() {
  const request = usePanelStore(
    useShallow((panels): SettingsRequest => ({
      section: panels.settingsSection,
      anchor: panels.settingsAnchor,
      machineId: panels.settingsMachineId,
      level: panels.settingsLevel,
    })),
  )
  const [navigation, navigate] = useState(() => startNavigation(request))
  const [applied, setApplied] = useState(request)
  if (applied !== request) {
    setApplied(request)
    navigate(applyRequest(navigation, request))
  }

  // On a phone, no section is shown while the user sees a list of sections.
  const shown = useCompactLayout() && navigation.screen !== 'detail' ? null : navigation.section
  useEffect(() => {
    const panels = usePanelStore.getState()
    panels.setActiveSettingsSection(shown)
    // The agent pages store their selected machine separately, so select the requested machine there, too.
    if (request.machineId && isInAgentsTree(navigation.section))
      useSettingsMachineSelectionStore.getState().setSelectedMachine(request.machineId)
    if (request.section || request.anchor || request.level) panels.clearSettingsSection()
  }, [shown, request, navigation.section])
  return [navigation, navigate] as const
}
