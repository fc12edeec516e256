import { useEffect, useState } from 'react'
import { useShallow } from 'zustand/shallow'
import { useCompactLayout } from '../../runtime/values/viewport.ts'
import { usePanelStore } from '../../state/panels/usePanelStore.ts'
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
    if (request.section || request.anchor || request.level) panels.clearSettingsSection()
  }, [shown, request])
  return [navigation, navigate] as const
}
