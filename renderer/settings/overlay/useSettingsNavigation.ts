import { useEffect, useState } from 'react'
import { useShallow } from 'zustand/shallow'
import { useCompactLayout } from '../../runtime/values/viewport.ts'
import { usePanelStore } from '../../state/panels/usePanelStore.ts'
import { useSettingsMachineSelectionStore } from '../agents/machines/useSettingsMachines.ts'
import { isInAgentsTree } from '../sections.ts'
import { applyRequest, type SettingsRequest, startNavigation } from './settingsNavigation.ts'

/** Where the overlay stands. It follows what the panel store asks for, and takes each request off the store. */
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

  // A phone also shows lists of the sections.
  const shown = useCompactLayout() && navigation.screen !== 'detail' ? null : navigation.section
  useEffect(() => {
    const panels = usePanelStore.getState()
    panels.setActiveSettingsSection(shown)
    // The pages of agents have a choice of machine that outlasts the settings.
    if (request.machineId && isInAgentsTree(navigation.section))
      useSettingsMachineSelectionStore.getState().setSelectedMachine(request.machineId)
    if (request.section || request.anchor || request.level) panels.clearSettingsSection()
  }, [shown, request, navigation.section])
  return [navigation, navigate] as const
}
