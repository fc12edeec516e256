import { usePanelStore } from '../../state/panels/usePanelStore.ts'
import { useKeepHeavyMountedForDisclosure } from '../chrome/useKeepHeavyMountedForDisclosure.ts'

/**
 * Whether the side panel must stay mounted. It is needed until it has finished closing, and while another
 * window shows its view of a connected device.
 */
export function useIsSidePanelMounted(isOpen: boolean): boolean {
  const { keepHeavy } = useKeepHeavyMountedForDisclosure(isOpen, { fallbackMs: 300 })
  const holdsDevices = usePanelStore(
    (state) => state.deviceWorkspaceThreadId !== null && state.deviceWorkspaceDetached,
  )
  return keepHeavy || holdsDevices
}
