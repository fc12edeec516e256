import { usePanelStore } from '../../state/panels/usePanelStore.ts'
import { useKeepHeavyMountedForDisclosure } from '../chrome/useKeepHeavyMountedForDisclosure.ts'

/**
 * Whether the side panel stays mounted: until it has closed, and as long as its view of a connected device is
 * shown in another window.
 */
export function useIsSidePanelMounted(isOpen: boolean): boolean {
  const { keepHeavy } = useKeepHeavyMountedForDisclosure(isOpen, { fallbackMs: 300 })
  const holdsDevices = usePanelStore(
    (state) => state.deviceWorkspaceThreadId !== null && state.deviceWorkspaceDetached,
  )
  return keepHeavy || holdsDevices
}
